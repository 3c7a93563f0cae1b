/** Whether a chat can have a browser: its id names the folder in which that keeps its logins. */
export const canHaveBrowser = (chatId: unknown): chatId is string =>
  typeof chatId === 'string' && /^(p2p|crew)-[A-Za-z0-9][A-Za-z0-9:_-]{0,180}$/.test(chatId);

/** How a browser failure is named, on its way from the page to the agent. */
export const isFailureCode = (code: unknown): code is string =>
  typeof code === 'string' && /^[A-Z][A-Z0-9_]{0,60}$/.test(code);

/** Where the browser of a chat keeps its logins, by the SHA-256 digest of the chat's id. Such places last. */
export const chatPartition = (digest: string): string => `persist:agent-chat-${digest.slice(0, 32)}`;

const APP_ID = /^[A-Za-z0-9._:-]{1,200}$/;
const LONGEST_DRAFT = 80;

/**
 * Where the page of a mini app keeps what it stores; a draft of one keeps it until the application ends. An app that has got
 * the id of a deleted one has a place of its own.
 */
export function appPartitionFor(appId: unknown, draft?: unknown, generation?: unknown): string {
  if (typeof appId !== 'string' || !APP_ID.test(appId)) throw new Error('Invalid app browser scope');
  if (!draft) return `persist:vnxapp-${appId}${Number(generation) > 0 ? `@${Number(generation)}` : ''}`;
  const isName = typeof draft === 'string' && APP_ID.test(draft) && draft.length <= LONGEST_DRAFT;
  if (!isName) throw new Error('Invalid app draft scope');
  return `vnxapp-draft-${draft}`;
}

/** Where a browser is, without what may be secret in it. */
export const placeOf = (address: string): string => normalizePageUrl(address) || address.split(/[?#]/, 1)[0]!;

/** The address of a web page without what may be secret in it; empty for anything else. */
export function normalizePageUrl(address: unknown): string {
  const url = URL.parse(String(address ?? ''));
  return url && /^https?:$/.test(url.protocol) ? url.origin + url.pathname : '';
}
