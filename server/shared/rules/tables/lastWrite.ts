/** Who has written last what a field of a row holds, as it matters to work at that row. */
export interface LastWrite {
  /** `worker`: the agent or job at work; `others`: any other one. */
  by: 'person' | 'worker' | 'others';
  /** Whether the field has got another value by that than it had when the work was asked for, */
  isSinceAsked: boolean;
  /** and when it began. */
  isSinceBegun: boolean;
}

/**
 * Whether a result must stay out of the row because of a field that it fills in, or was made from: nothing that people have
 * typed since they asked for it is replaced, and nothing is put beside values that it doesn't fit.
 */
export const forbidsResult = (
  { by, isSinceAsked, isSinceBegun }: LastWrite,
  { isFilled }: { isFilled: boolean },
): boolean => by !== 'worker' && (isSinceBegun || (isFilled && by === 'person' && isSinceAsked));
