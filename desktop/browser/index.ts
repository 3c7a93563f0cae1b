/*
 * Connects the workbench page to the web views it embeds, over IPC channels for chats and for mini
 * apps. A request first has to come from the current window's page; then the view is looked up by
 * id and scope, and acts also need that view to have been registered before. Acts open the
 * debugging protocol and answer with a result or an error as values, while the other requests
 * answer with an ok flag. Separately, the window's events prepare views as they attach, and tell
 * the backend when the workbench page itself has died.
 */
import { type BrowserWindow, type IpcMainInvokeEvent, ipcMain, type WebContents } from 'electron';
import type { ActRequest } from '../../server/shared/records/browser.ts';
import { serverPort } from '../backend.ts';
import { API_KEY } from '../config.ts';
import { executeAction, uploadFiles } from './actions.ts';
import { prepareComposedPage } from './closedRoots.ts';
import { debug, runScript, type Send } from './debugging.ts';
import { ipcResult } from './failure.ts';
import {
  type AppClaim,
  appGuest,
  chatGuest,
  chatsWithGuests,
  closeGuests,
  isTracked,
  trackAppGuest,
  trackGuest,
} from './guests.ts';
import { askIn, refusePrompts, takeAnswer } from './prompts.ts';
import { notePlace, secureGuest } from './secure.ts';

/**
 * One shape serves all chat channels: run reads the script, act and upload read the action, and
 * register and prepare need neither.
 */
interface ChatWish {
  chatId: string;
  guestId: number;
  action: ActRequest;
  script: string;
}
type AppWish = AppClaim & Omit<ChatWish, 'chatId'>;

/** Answers what the page of the workbench asks for the web pages that it shows. */
export function setupAgentBrowserIpc(getWindow: () => BrowserWindow | null): void {
  askIn(getWindow);
  const handle = <Wish>(channel: string, work: (wish: Wish, event: IpcMainInvokeEvent) => unknown) =>
    ipcMain.handle(channel, (event, wish: Wish) => work(wish, event));
  const assertSender = ({ sender }: IpcMainInvokeEvent) => {
    const window = getWindow();
    if (!window || window.isDestroyed() || window.webContents !== sender) {
      throw new Error('Invalid browser IPC sender');
    }
  };
  /** Does something in a registered view; the answer tells what went wrong. */
  const handleAct = <Wish>(
    channel: string,
    find: (event: IpcMainInvokeEvent, wish: Wish) => WebContents,
    work: (send: Send, wish: Wish) => Promise<unknown>,
  ) =>
    handle<Wish>(channel, (wish, event) =>
      ipcResult(async () => {
        assertSender(event);
        const guest = find(event, wish);
        // Belonging to the right partition is not enough: for an app, a newer view in the same
        // session takes over, and the older one fails here before the debugger is attached.
        if (!isTracked(guest)) throw new Error('The view is not registered');
        return work(await debug(guest), wish);
      }),
    );
  /** The same for what concerns no page in particular. */
  const handleWish = <Wish>(channel: string, work: (wish: Wish, event: IpcMainInvokeEvent) => unknown) =>
    handle<Wish>(channel, async (wish, event) => {
      assertSender(event);
      // Only a literal false counts as a failure: a registration that returns undefined gives ok:
      // true, an answer to a prompt already settled gives ok: false. What throws rejects the call
      // instead.
      return { ok: (await work(wish, event)) !== false };
    });

  const inChat = (event: IpcMainInvokeEvent, { chatId, guestId }: ChatWish) =>
    chatGuest(event, chatId, guestId);
  handleWish<ChatWish>('agent-browser:register', (wish, event) =>
    trackGuest(wish.chatId, inChat(event, wish)),
  );
  handleAct('agent-browser:prepare', inChat, prepareComposedPage);
  handleAct('agent-browser:run', inChat, (send, { script }) => runScript(send, script));
  handleAct('agent-browser:act', inChat, (send, { action }) => executeAction(send, action));
  handleAct('agent-browser:upload', inChat, (send, { action }) => uploadFiles(send, action));

  const inApp = (event: IpcMainInvokeEvent, { guestId, ...claim }: AppWish) =>
    appGuest(event, claim, guestId);
  handleWish<AppWish>('app-browser:register', (wish, event) => {
    const { appId } = wish;
    // The view is checked while the arguments are evaluated, so a mismatch throws before anything
    // is tracked.
    trackAppGuest(wish, inApp(event, wish), () => refusePrompts({ appId }));
  });
  handleAct('app-browser:run', inApp, (send, { script }) => runScript(send, script));
  handleAct('app-browser:upload', inApp, (send, { action }) => uploadFiles(send, action));

  handleWish<{ requestId: string; allow: boolean }>(
    'agent-browser:permission-response',
    ({ requestId, allow }, { sender }) => takeAnswer(sender, requestId, allow === true),
  );
  const close = (chatId: string) => {
    const partition = closeGuests(chatId);
    refusePrompts({ chatId });
    return partition;
  };
  handleWish<{ chatId: string }>('agent-browser:end', ({ chatId }) => void close(chatId));
  handleWish<{ chatId: string }>('agent-browser:clear', async ({ chatId }) => {
    // The pages must be gone before the wipe, and ok is sent only after the cookies are flushed.
    const partition = close(chatId);
    await partition.clearData();
    await partition.clearStorageData();
    await partition.cookies.flushStore();
  });
}

/** Watches over all that the window's page embeds. */
export function observeAgentBrowserWindow({ webContents }: BrowserWindow): void {
  // This event comes before the attachment, so the place is known when the request filter looks it
  // up by session.
  webContents.on('will-attach-webview', (_event, _preferences, place) => notePlace(place));
  webContents.on('did-attach-webview', (_event, guest) => secureGuest(guest));
  webContents.on('render-process-gone', () => rendererGone());
}

/** Nobody is there who could answer for the page: agents that wait for one hear it at once. */
function rendererGone(): void {
  refusePrompts();
  for (const chatId of chatsWithGuests()) {
    const url = `http://127.0.0.1:${serverPort()}/api/agent-browser/${encodeURIComponent(chatId)}/disconnect`;
    const headers: Record<string, string> = API_KEY ? { Authorization: `Bearer ${API_KEY}` } : {};
    // Not awaited, so one failed call holds up no other chat.
    fetch(url, { method: 'POST', headers }).catch(() => {});
  }
}
