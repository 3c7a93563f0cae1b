/*
 * When debugging is switched on, writes the role and the first 60 characters of each message to
 * one file, which each call replaces.
 */
import { DEBUG_MESSAGES } from '../../../config.ts';
import type { WireMessage } from '../../../runtime/llm/types.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';

const FILE = '/tmp/debug-messages.json';
const EXCERPT = 60;

/** For developers: what the newest turn started from. */
export function writeDebugMessages(messages: WireMessage[]): void {
  if (!DEBUG_MESSAGES) return;
  const excerpts = messages.map(({ role, content }) => ({
    role,
    content: (typeof content === 'string' ? content : JSON.stringify(content)).slice(0, EXCERPT),
  }));
  // A failed write ends in a warning, so this aid doesn't stop the turn.
  try {
    replaceFile(FILE, JSON.stringify(excerpts, null, 2), { ownerOnly: true });
  } catch (error) {
    console.warn(`[NodeRuntimeChat] ${FILE} can't be written:`, (error as Error).message);
  }
}
