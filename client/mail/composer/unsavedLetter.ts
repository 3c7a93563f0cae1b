import { readStored, writeStored } from '../../shared/platform/storage.ts';
import type { ComposedDraft } from './draft.ts';

const KEY = 'vantrel-unsaved-mail';

/** What was typed, and the draft as it was saved before. */
export interface UnsavedLetter {
  saved: ComposedDraft;
  typed: ComposedDraft;
  /** What was just being saved: it may have arrived. */
  sent?: ComposedDraft;
}

/** What a closing page had no time to save; the next one goes on with it. */
export const unsavedLetter = {
  keep: (letter: UnsavedLetter): void => writeStored(KEY, letter),
  drop: (): void => writeStored(KEY, {}),
  find(): UnsavedLetter | null {
    const { saved, typed, sent } = readStored<ComposedDraft>(KEY);
    return saved && typed ? { saved, typed, sent } : null;
  },
};
