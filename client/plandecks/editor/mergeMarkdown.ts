import type { Plandeck } from '../../../server/shared/records/plandecks.ts';
import { parsePlandeckMd, toPlandeckMd } from '../../../server/shared/rules/plandeckMarkdown/index.ts';
import { changesOf } from '../../shared/changes.ts';

/**
 * What the user has made of a card's Markdown, with what others have changed in it since. It stays exactly as it was
 * written unless there is something to merge.
 */
export function mergeMarkdown(before: string, written: string, stored: string): string {
  if (stored === before) return written;
  const changes: Partial<Plandeck> = changesOf(parsePlandeckMd(written), parsePlandeckMd(before));
  return toPlandeckMd({ ...parsePlandeckMd(stored), ...changes });
}
