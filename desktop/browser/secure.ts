import { basename } from 'node:path';
import { type DownloadItem, type Session, session as sessions, type WebContents } from 'electron';
import { Lines } from '../../server/shared/lines.ts';
import { BROWSER_PERMISSIONS } from '../../server/shared/rules/appPermissions.ts';
import { serverPort } from '../backend.ts';
import { isWebAddress } from '../links.ts';
import { chatOf, policyForGuest } from './guests.ts';
import { mayLoad, type ViewPlace, withoutSandbox } from './ownAddress.ts';
import { notify, prompt, refusePrompts } from './prompts.ts';

const LONGEST_ADDRESS = 4096;
const configured = new WeakSet<Session>();
/** Of two views of an app, the newer one counts. */
const places = new WeakMap<Session, ViewPlace>();

/** Told before the view loads anything. */
export function notePlace({ partition = '', src = '' }: Partial<ViewPlace>): void {
  places.set(sessions.fromPartition(partition), { partition, src });
}

const isDevicePermission = (name: string) =>
  BROWSER_PERMISSIONS.some(({ id, group }) => id === name && group === 'device');
const originOf = (address = '') => (isWebAddress(address) ? new URL(address).origin : '');

/** Holds an embedded page to what its chat or app may do, from its first moment. */
export function secureGuest(guest: WebContents): void {
  refused.set(guest, new Set());
  guest.on('did-navigate', () => refused.set(guest, new Set()));
  configureSession(guest.session);
  const tell = (code: string) => {
    const chatId = chatOf(guest);
    if (chatId) notify({ chatId }, code);
  };
  guest.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url) && new URL(url).href.length <= LONGEST_ADDRESS) {
      setImmediate(() => {
        if (guest.isDestroyed()) return;
        // A download leads to no page, and gives up the load.
        guest.loadURL(url).catch(error => {
          if (!/\bERR_ABORTED\b/.test(String(error))) tell('NAVIGATION_FAILED');
        });
      });
    } else {
      tell('POPUP_DENIED');
    }
    return { action: 'deny' };
  });
  const stayOnTheWeb = (event: { preventDefault: () => void }, url: string) => {
    if (!isWebAddress(url) && !url.startsWith('about:')) event.preventDefault();
  };
  guest.on('will-navigate', stayOnTheWeb);
  guest.on('will-redirect', stayOnTheWeb);
  // Nobody could answer a page that asks whether it may be left.
  guest.on('will-prevent-unload', event => event.preventDefault());
  guest.on('render-process-gone', () => {
    const chatId = chatOf(guest);
    if (chatId) refusePrompts({ chatId });
  });
}

function configureSession(session: Session): void {
  if (configured.has(session)) return;
  configured.add(session);
  session.setPermissionRequestHandler((guest, permission, answer, details) => {
    const {
      requestingUrl,
      securityOrigin,
      mediaTypes = [],
    } = details as {
      requestingUrl?: string;
      securityOrigin?: string;
      mediaTypes?: string[];
    };
    const origin = originOf(requestingUrl || securityOrigin);
    const kinds = mediaTypes.filter(type => type === 'audio' || type === 'video');
    void decide(guest, permission, { kind: 'permission', origin, mediaTypes: kinds }).then(answer);
  });
  session.setPermissionCheckHandler(
    (guest, permission) =>
      isDevicePermission(permission) && policyForGuest(guest, permission).mode === 'allow',
  );
  session.on('will-download', (event, item, guest) => {
    // Before the user is asked where to keep it.
    if (policyForGuest(guest, 'download').mode === 'deny') event.preventDefault();
    void judgeDownload(item, guest);
  });

  session.webRequest.onBeforeRequest(({ url }, answer) =>
    answer({ cancel: !mayLoad(url, serverPort(), places.get(session)!) }),
  );
  const urls = [`http://127.0.0.1:${serverPort()}/*`, `http://localhost:${serverPort()}/*`];
  session.webRequest.onHeadersReceived({ urls }, ({ responseHeaders = {} }, answer) =>
    answer({ responseHeaders: withoutSandbox(responseHeaders) }),
  );
}

/** What the user has refused to the page that a view shows. */
const refused = new WeakMap<WebContents, Set<string>>();
const questions = new Lines();

/** A no holds as long as the page is there: one that asks all the time would keep the user from everything else. */
function askOnce(guest: WebContents, permission: string, ask: () => Promise<boolean>): Promise<boolean> {
  const ownRefusals = refused.get(guest);
  return questions.run(`${guest.id} ${permission}`, async () => {
    if (ownRefusals !== refused.get(guest) || ownRefusals?.has(permission)) return false;
    const isAllowed = await ask();
    if (!isAllowed) ownRefusals?.add(permission);
    return isAllowed;
  });
}

type Details =
  | { kind: 'permission'; origin: string; mediaTypes: string[] }
  | { kind: 'download'; origin: string; filename: string };

/** What the user has decided about this for the chat or the app, or decides now. */
async function decide(guest: WebContents, permission: string, details: Details): Promise<boolean> {
  const { owner, mode } = policyForGuest(guest, permission);
  if (!owner || (details.kind === 'permission' && !isDevicePermission(permission))) return false;
  if (mode === 'ask') return askOnce(guest, permission, () => prompt(owner, { ...details, permission }));
  if (mode === 'deny') notify(owner, 'PERMISSION_DENIED', permission);
  return mode === 'allow';
}

async function judgeDownload(item: DownloadItem, guest: WebContents): Promise<void> {
  const isAsked = policyForGuest(guest, 'download').mode === 'ask';
  if (isAsked) item.pause();
  const filename = basename(item.getFilename()) || 'download';
  const isAllowed = await decide(guest, 'download', {
    kind: 'download',
    origin: originOf(item.getURL()),
    filename,
  });
  if (!isAllowed) item.cancel();
  else if (isAsked) item.resume();
}
