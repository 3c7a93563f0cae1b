import { diffIndices } from 'node-diff3';
import { commonEnds } from '../../../shared/rules/text/alignTexts.ts';
import { mergeTextsBy } from '../../../shared/rules/text/mergeTexts.ts';
import type { CallContext, ToolExchange } from '../../session/types.ts';

/** A document as an agent knows it. */
interface Seen {
  /** Its text when the agent last dealt with it. */
  lines: string[];
  /** What is known to stand at each of the lines, and behind the last. */
  known: string[][];
}

/** What an agent has learnt by a call. */
interface Lesson {
  exchange: ToolExchange;
  /** It has written the text itself, and knew it before the call was answered. */
  isOwn: boolean;
  learn: (before: Seen | undefined) => Seen | undefined;
}

/** Of what was seen longer ago, agents are told once more what it says. */
const MOST_TEXTS = 300;
const MOST_LESSONS = 50;
/** By document and conversation. */
const lessons = new Map<string, Lesson[]>();

/**
 * What an agent knew of a document when it wrote a call: what it had read or written there itself in this conversation and
 * still had in view, and nothing of what others have written meanwhile.
 */
export function seenText({ conversation, exchange, hasInView }: CallContext, docId: string) {
  const key = `${docId} ${conversation}`;
  const isKnown = ({ exchange: other, isOwn }: Lesson) =>
    hasInView(other) || (isOwn && other.message === exchange.message);
  function keep(next: Lesson[]): void {
    lessons.delete(key);
    lessons.set(key, next.slice(-MOST_LESSONS));
    if (lessons.size > MOST_TEXTS) lessons.delete(lessons.keys().next().value!);
  }
  const add = (isOwn: boolean, learn: Lesson['learn']) =>
    keep([...(lessons.get(key) ?? []), { exchange, isOwn, learn }]);
  return {
    get: () =>
      textOf((lessons.get(key) ?? []).filter(isKnown).reduce<Seen | undefined>(learnMore, undefined)),
    /** All of it was written anew: whatever was known before counts no longer. */
    set: (text: string) => keep([{ exchange, isOwn: true, learn: () => wholly(text) }]),
    /** Lines were read, from number `start` on. */
    addPage: (now: string, start: number, page: string[]) =>
      add(false, (seen = { lines: [], known: [[]] }) => withPage(seen, now.split('\n'), start - 1, page)),
    /** The agent has changed a part of the text. `change` does the same elsewhere, where it can. */
    addChange: (before: string, after: string, change: (text: string) => string | null) =>
      add(true, seen => {
        const known = textOf(seen);
        if (known === undefined) return undefined;
        const versions = { base: before, mine: known, theirs: after };
        return wholly(change(known) ?? mergeTextsBy(diffIndices, versions, 'mine').text);
      }),
  };
}

const learnMore = (seen: Seen | undefined, { learn }: Lesson) => learn(seen);
const textOf = (seen: Seen | undefined): string | undefined => seen?.known.flat().join('\n');

function wholly(text: string): Seen {
  const lines = text.split('\n');
  return { lines, known: [...lines.map(line => [line]), []] };
}

function withPage({ lines, known }: Seen, now: string[], start: number, page: string[]): Seen {
  const next: string[][] = [...now, ''].map(() => []);
  const { start: same } = commonEnds(lines, now);
  let [passed, at] = [0, 0];
  const keepUntil = (end: number) => {
    while (passed < end) next[at++]!.push(...known[passed++]!);
  };
  for (const { buffer1, buffer2 } of diffIndices(lines.slice(same), now.slice(same))) {
    const [from, count] = buffer1 as [number, number];
    keepUntil(same + from);
    next[at]!.push(...known.slice(passed, passed + count).flat());
    passed += count;
    at += buffer2[1]!;
  }
  keepUntil(known.length);
  for (const [index, line] of page.entries()) next[start + index] = [line];
  if (start + page.length === now.length) next[now.length] = [];
  return { lines: now, known: next };
}
