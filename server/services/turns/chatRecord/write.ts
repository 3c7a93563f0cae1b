import { estimateTokens } from '../../../runtime/window/tokens.ts';
import { localMinute } from '../../../shared/rules/localTime.ts';
import { oneLine } from '../../../shared/rules/text/oneLine.ts';

/** Something that stands in the chat, and that the agent's conversation doesn't hold. */
export interface Entry {
  /** In milliseconds since the epoch. */
  at: number;
  /** Who said or did it: one line in our words, in which those of others are quoted. */
  head: string;
  /** Whatever anybody has written. */
  text: string;
  /** What stands above the text, and may stand above others, too: it is told once. */
  task?: string;
  /** It has to do with people on chat platforms, of whom many may write. */
  isBrought?: boolean;
}

const OPENING =
  "[Chat record, not the user's words: what else has come into this chat since they last wrote. They may refer to it.]";
const LEFT_OUT = '(Not all of it has room here.)';
const STOPPED =
  'The user has stopped these wishes of theirs, or taken them back. They are cancelled, unless the user now asks for them again.';
const closing = (next: string) => `[End of the record. ${next}:]`;

/** Less of a text than this helps nobody. */
const MIN_TOKENS = 40;

/**
 * The record as the model reads it above the user's words, within a number of tokens; null when there is nothing to tell.
 * The newest texts stay whole as far as they fit. What they don't leave room for loses its beginning, as questions stand
 * at the end.
 */
export function writeRecord(
  entries: Entry[],
  stopped: string[],
  tokenBudget: number,
  next = 'The user now writes',
): string | null {
  if (entries.length + stopped.length === 0) return null;
  const stops = stopped.length > 0 ? [STOPPED, ...stopped.map(wish => quote(inQuotes(wish)))] : [];
  let left = tokenBudget - tokensOf([OPENING, LEFT_OUT, ...stops, closing(next)].join('\n'));
  // Many may write on a chat platform.
  const others = entries.filter(({ isBrought }) => !isBrought);
  let forOthers = Math.min(left / 2, tokensOf(others.map(write).join('\n')));

  const told: string[] = [];
  const inOrder = entries.toSorted((a, b) => a.at - b.at);
  const tasks = new Set<string>();
  for (const { task = '', ...rest } of inOrder.toReversed()) {
    const isNew = task !== '' && !tasks.has(task);
    tasks.add(task);
    const entry = isNew ? { ...rest, text: `${task}\n${rest.text}` } : rest;
    const text = shorten(entry, entry.isBrought ? left - forOthers : left);
    if (text === null) continue;
    told.unshift(text);
    left -= tokensOf(text);
    if (!entry.isBrought) forOthers = Math.max(0, forOthers - tokensOf(text));
  }
  if (told.length + stops.length === 0) return null;
  const isWhole = told.length === entries.length;
  return [OPENING, ...(isWhole ? [] : [LEFT_OUT]), ...told, ...stops, closing(next)].join('\n');
}

/** Each line costs its end, and parts may be rounded down. */
const tokensOf = (text: string): number => estimateTokens(text) + 2;

function write({ at, head, text }: Entry): string {
  const line = `${localMinute(new Date(at)).replace('T', ' ')} ${head}`;
  return text ? `${line}:\n${quote(text)}` : line;
}

/** The entry with as much of its end as there is room for; null when that is nearly nothing. */
function shorten(entry: Entry, room: number): string | null {
  const { text } = entry;
  const withText = (shown: string) => write({ ...entry, text: shown });
  const hasRoom = (shown: string) => tokensOf(withText(shown)) <= room;
  if (hasRoom(text)) return withText(text);
  if (room < tokensOf(withText('')) + MIN_TOKENS) return null;
  let [fits, tooMuch] = [0, text.length];
  while (tooMuch - fits > 1) {
    const length = Math.floor((fits + tooMuch) / 2);
    if (hasRoom(`…${text.slice(-length)}`)) fits = length;
    else tooMuch = length;
  }
  return withText(`…${text.slice(-fits)}`);
}

/** Each line of a text is marked, so that none can pass for the end of the record, or for our own words. */
const quote = (text: string): string =>
  text
    .trim()
    .split(/\r\n|[\n\r\v\f\x85\u2028\u2029]/)
    .map(line => `| ${line}`.trimEnd())
    .join('\n');

const MAX_NAME = 80;

/** A name, or the beginning of a text, inside a line of ours. */
export function inQuotes(text: string): string {
  return JSON.stringify(oneLine(text, MAX_NAME));
}
