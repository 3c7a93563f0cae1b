import type { ReplyEnd } from '../../shared/records/chat.ts';
import type { TurnResult } from './types.ts';

/** Why an answer is not what it should be, although the model has ended it. */
export function modelFaultOf({ finishReason, content = '' }: TurnResult): ReplyEnd | undefined {
  if (finishReason === 'length') return 'length';
  if (finishReason === 'content_filter') return 'filtered';
  return content.trim() ? undefined : 'empty';
}
