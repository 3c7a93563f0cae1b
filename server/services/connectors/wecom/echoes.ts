import { isRecord } from '../../../shared/isRecord.ts';
import type { WecomState } from './state.ts';

const MAX_ECHOES = 200;
const KEPT_MS = 24 * 60 * 60_000;

/** Notes what a command is about to send; answers whether it sends anything. */
export function expectEcho(state: WecomState, args: string[]): boolean {
  const sent = readSent(args);
  if (!sent) return false;
  const isRecent = ({ attemptedAt }: { attemptedAt: string }) =>
    Date.now() - Date.parse(attemptedAt) < KEPT_MS;
  const echo = { ...sent, attemptedAt: new Date().toISOString() };
  state.outbound = [...state.outbound.filter(isRecent), echo].slice(-MAX_ECHOES);
  return true;
}

/** It was certainly not sent: people may say the same, and are heard. */
export function expectNoEcho(state: WecomState, args: string[]): void {
  const sent = readSent(args);
  if (sent) isEcho(state, sent.chatId, sent.content.trim());
}

/** Whether a message of the history is one that was sent from here; each counts once. */
export function isEcho({ outbound }: WecomState, chatId: string, text: string): boolean {
  const find = (isSame: (content: string) => boolean) =>
    outbound.findIndex(sent => sent.chatId === chatId && isSame(sent.content));
  const same = find(content => content.trim() === text);
  const index = same < 0 ? find(content => lettersOf(content) === lettersOf(text)) : same;
  if (index >= 0) outbound.splice(index, 1);
  return index >= 0;
}

/** The platform gives some texts back without their marks for bold words and lists, or without some blanks. */
const lettersOf = (text: string) => text.replace(/[\s*_`~#>-]+/g, '') || text.trim();

/** The chat and the text of a command that sends a message; null for all others. */
function readSent(args: string[]): { chatId: string; content: string } | null {
  if (!/^message (aibot )?send( |$)/.test(args.join(' '))) return null;
  const flagValue = (flag: string) => {
    const at = args.findIndex(arg => arg === flag || arg.startsWith(`${flag}=`));
    return args[at] === flag ? args[at + 1] : args[at]?.slice(flag.length + 1);
  };
  const payload = parse(flagValue('--json')) ?? {
    chat_id: flagValue('--chat-id'),
    markdown: parse(flagValue('--markdown')),
    text: parse(flagValue('--text')),
  };
  const { chat_id: chatId, markdown, text } = payload as Record<string, unknown>;
  const content = contentOf(markdown) || contentOf(text);
  return typeof chatId === 'string' && content ? { chatId, content } : null;
}

const contentOf = (value: unknown) =>
  isRecord(value) && typeof value.content === 'string' ? value.content : '';

function parse(json: string | undefined): unknown {
  try {
    return JSON.parse(json ?? '');
  } catch {
    return undefined;
  }
}
