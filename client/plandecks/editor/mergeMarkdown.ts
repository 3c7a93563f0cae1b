import type { Plandeck } from '../../../server/shared/records/plandecks.ts';
import { changePlandeckMd, parsePlandeckMd } from '../../../server/shared/rules/plandeckMarkdown/index.ts';
import { changesOf } from '../../shared/editing/changes.ts';
import { mergeTexts } from '../../shared/editing/mergeTexts.ts';

/**
 * What the user has made of a card's Markdown, with what others have changed in it since. It stays exactly as it was
 * written unless there is something to merge.
 */
export function mergeMarkdown(before: string, written: string, stored: string): string {
  const versions = { base: hideFences(before), mine: hideFences(written), theirs: hideFences(stored) };
  const text = showFences(mergeTexts(versions).text);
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

/**
 * Code may begin behind the label of a field, where its first fence is none to whoever merges texts: its last one would begin a
 * piece of code that takes in all steps below. No text holds the signs that stand for them.
 */
const hideFences = (text: string): string => text.replaceAll('```', '\uFDD0').replaceAll('~~~', '\uFDD1');
const showFences = (text: string): string => text.replaceAll('\uFDD0', '```').replaceAll('\uFDD1', '~~~');
