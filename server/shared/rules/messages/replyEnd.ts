import type { ReplyEnd } from '../../records/chat.ts';

const OF_THE_MODEL = new Set<ReplyEnd>(['empty', 'filtered', 'length']);

/** The user has ended the reply, or the end of the program. */
export const isCutShort = (end: ReplyEnd | undefined): boolean =>
  end === 'interrupted' || end === 'cancelled' || end === 'cut-off';

/** The model has ended the reply, which isn't whole: the user should know why, even where it holds no word. */
export const isModelFault = (end: ReplyEnd | undefined): boolean =>
  end !== undefined && OF_THE_MODEL.has(end);
