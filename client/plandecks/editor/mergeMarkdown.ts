import type { Plandeck } from '../../../server/shared/records/plandecks.ts';
import { changePlandeckMd, parsePlandeckMd } from '../../../server/shared/rules/plandeckMarkdown/index.ts';
import { changesOf } from '../../shared/editing/changes.ts';
import { mergeTexts } from '../../shared/editing/mergeTexts.ts';

/**
 * What the user has made of a card's Markdown, with what others have changed in it since. It stays exactly as it was
 * written unless there is something to merge.
 */
export function mergeMarkdown(before: string, written: string, stored: string): string {
  const { text } = mergeTexts({ base: before, mine: written, theirs: stored });
  // The head of a card is one block of text, of which others may have changed other lines than the user.
  const [old, mine, theirs] = [before, written, stored].map(parsePlandeckMd) as [
    Plandeck,
    Plandeck,
    Plandeck,
  ];
  const merged = parsePlandeckMd(text);
  const missing: Partial<Plandeck> = changesOf(theirs, old);
  for (const member of Object.keys(changesOf(mine, old))) delete missing[member as keyof Plandeck];
  return changePlandeckMd(text, merged, { ...merged, ...missing });
}
