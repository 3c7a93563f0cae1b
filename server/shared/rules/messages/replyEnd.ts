import type { ReplyEnd } from '../../records/chat.ts';

/** Why a reply ends where it does, as English and Chinese prompts tell the agent; empty where its text says so. */
export const REPLY_ENDS: Record<ReplyEnd, [english: string, chinese: string]> = {
  error: ['then your turn failed', '出错了，没有说完'],
  cancelled: ['the user stopped you there', '用户让你停下了'],
  interrupted: ["the user's next message interrupted you there", '用户的下一句话打断了你'],
  'cut-off': ['the program ended there', '系统关闭了，没有说完'],
  length: ['the model had no room left to go on', '已达到模型的输出上限，没有说完'],
  filtered: ['the vendor of the model held the answer back', '模型厂商拦截了这个回答'],
  empty: ['', '模型没有给出回答'],
};

const OF_THE_MODEL = new Set<ReplyEnd>(['empty', 'filtered', 'length']);

/** The user has ended the reply, or the end of the program. */
export const isCutShort = (end: ReplyEnd | undefined): boolean =>
  end === 'interrupted' || end === 'cancelled' || end === 'cut-off';

/** The model has ended the reply, which isn't whole: the user should know why, even where it holds no word. */
export const isModelFault = (end: ReplyEnd | undefined): boolean =>
  end !== undefined && OF_THE_MODEL.has(end);
