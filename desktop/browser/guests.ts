import { createHash } from 'node:crypto';
import { type IpcMainInvokeEvent, type Session, session, type WebContents, webContents } from 'electron';
import type { PermissionMode } from '../../server/shared/records/config.ts';
import { resolveAppPermission } from '../../server/shared/rules/appPermissions.ts';
import { appPartitionFor, canHaveBrowser, chatPartition } from '../../server/shared/rules/browser.ts';
import { browserPermissions } from '../../server/storage/settings/index.ts';

/** Whose page a view shows. */
export type Owner = { chatId: string } | { appId: string };

/** What the page of the workbench says about the view of a mini app. */
export interface AppClaim {
  appId: string;
  draftPartition?: string;
  generation?: number;
  permissions?: Record<string, boolean>;
  granted?: Record<string, string>;
}

const chats = new Map<string, Set<WebContents>>();
const chatIds = new WeakMap<WebContents, string>();
const apps = new WeakMap<WebContents, AppClaim>();
/** Of two views of an app, the newer one is asked about. */
const currentApps = new WeakMap<Session, AppClaim>();

function partitionFor(chatId: unknown): string {
  if (!canHaveBrowser(chatId)) throw new Error('Invalid chat browser scope');
  return chatPartition(createHash('sha256').update(chatId).digest('hex'));
}

/** The view with this id, if it is one of the asking page in that partition: names of others open nothing. */
function findGuest({ sender }: IpcMainInvokeEvent, guestId: number, partition: string): WebContents | null {
  const guest = webContents.fromId(guestId);
  const isMeant =
    guest &&
    !guest.isDestroyed() &&
    guest.getType() === 'webview' &&
    guest.session === session.fromPartition(partition) &&
    guest.hostWebContents === sender;
  return isMeant ? guest : null;
}

export function chatGuest(event: IpcMainInvokeEvent, chatId: unknown, guestId: unknown): WebContents {
  if (!canHaveBrowser(chatId) || !Number.isInteger(guestId)) throw new Error('Invalid browser registration');
  const guest = findGuest(event, guestId as number, partitionFor(chatId));
  if (!guest) throw new Error('Browser guest does not match chat scope');
  return guest;
}

export function appGuest(event: IpcMainInvokeEvent, claim: AppClaim, guestId: unknown): WebContents {
  if (typeof claim.appId !== 'string' || !Number.isInteger(guestId)) {
    throw new Error('Invalid app browser registration');
  }
  const partition = appPartitionFor(claim.appId, claim.draftPartition, claim.generation);
  const guest = findGuest(event, guestId as number, partition);
  if (!guest) throw new Error('Browser guest does not match app scope');
  return guest;
}

export function trackGuest(chatId: string, guest: WebContents): void {
  if (chatIds.has(guest)) return;
  const guests = chats.get(chatId) ?? new Set();
  chats.set(chatId, guests.add(guest));
  chatIds.set(guest, chatId);
  guest.once('destroyed', () => {
    guests.delete(guest);
    if (guests.size === 0 && chats.get(chatId) === guests) chats.delete(chatId);
  });
}

/** Told anew whenever the app's rights change. */
export function trackAppGuest(claim: AppClaim, guest: WebContents, onGone: () => void): void {
  const isKnown = apps.has(guest);
  const { session } = guest;
  apps.set(guest, claim);
  currentApps.set(session, claim);
  if (isKnown) return;
  guest.once('destroyed', () => {
    if (currentApps.get(session) === apps.get(guest)) currentApps.delete(session);
    onGone();
  });
}

export const isTracked = (guest: WebContents): boolean => chatIds.has(guest) || appOf(guest) !== null;

function appOf(guest: WebContents): AppClaim | null {
  const claim = apps.get(guest);
  return claim && currentApps.get(guest.session) === claim ? claim : null;
}

export const chatOf = (guest: WebContents | null): string | null => (guest && chatIds.get(guest)) ?? null;

/** Whose view it is, and what its page may do; a view that nobody has registered may do nothing. */
export function policyForGuest(
  guest: WebContents | null,
  permission: string,
): { owner: Owner | null; mode: PermissionMode } {
  const chatId = chatOf(guest);
  if (chatId) return { owner: { chatId }, mode: browserPermissions.modeFor(chatId, permission) };
  const app = guest && appOf(guest);
  if (!app) return { owner: null, mode: 'deny' };
  return {
    owner: { appId: app.appId },
    mode: resolveAppPermission(app, permission, Boolean(app.draftPartition)),
  };
}

export const chatsWithGuests = (): string[] => [...chats.keys()];

/**
 * Ends all pages of a chat at once. One that was only asked to close could still write into the partition after that
 * was wiped.
 */
export function closeGuests(chatId: unknown): Session {
  const partition = session.fromPartition(partitionFor(chatId));
  for (const guest of webContents.getAllWebContents()) {
    if (guest.session !== partition || guest.isDestroyed()) continue;
    guest.forcefullyCrashRenderer();
    guest.close();
  }
  return partition;
}
