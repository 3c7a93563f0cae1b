import { diffIndices } from 'node-diff3';
import { commonEnds } from '../../../shared/rules/text/alignTexts.ts';
import { mergeTextsBy } from '../../../shared/rules/text/mergeTexts.ts';

/** A document as an agent knows it. */
interface Seen {
  /** Its text when the agent last dealt with it. */
  lines: string[];
  /** What is known to stand at each of the lines, and behind the last. */
  known: string[][];
}

/** Of what was seen longer ago, agents are told once more what it says. */
const MOST_TEXTS = 300;
/** By document and conversation. */
const texts = new Map<string, Seen>();

/**
 * What an agent knows of a document in one of its conversations: what it has read or written there itself, and nothing of
 * what others have written meanwhile.
 */
export function seenText(conversation: string, docId: string) {
  const key = `${docId} ${conversation}`;
  const get = () => texts.get(key)?.known.flat().join('\n');
  function keep(seen: Seen): void {
    texts.delete(key);
    texts.set(key, seen);
    if (texts.size > MOST_TEXTS) texts.delete(texts.keys().next().value!);
  }
  function set(text: string): void {
    const lines = text.split('\n');
    keep({ lines, known: [...lines.map(line => [line]), []] });
  }
  return {
    get,
    set,
    /** Lines were read, from number `start` on. */
    addPage: (now: string, start: number, page: string[]) =>
      keep(withPage(texts.get(key) ?? { lines: [], known: [[]] }, now.split('\n'), start - 1, page)),
    /** The agent has changed a part of the text. `change` does the same elsewhere, where it can. */
    addChange(before: string, after: string, change: (text: string) => string | null): void {
      const known = get();
      if (known === undefined) return;
      const versions = { base: before, mine: known, theirs: after };
      set(change(known) ?? mergeTextsBy(diffIndices, versions, 'mine').text);
    },
  };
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
