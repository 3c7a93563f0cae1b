import { t } from '../../i18n/index.ts';
import { detailsOf, stepsOf } from '../../models/messageParts.ts';
import type { MessageRow, ToolStep } from '../../shared/records/chat.ts';
import type { TaskEnd } from '../turns/index.ts';
import { BridgeFailure } from './bridgeFailure.ts';

export interface AgentReply {
  content: string;
  steps: Partial<ToolStep>[];
  thinking: string;
}

/** What whoever has asked gets, or why there is nothing for them: half a sentence is no answer, nor is an error. */
export type Outcome = AgentReply | BridgeFailure;

const noAnswer = (why: 'cutOff' | 'stopped' | 'empty') =>
  new BridgeFailure(t(`connectors.noAnswer.${why}`), 'permanent');

export function outcomeOf({ type, data }: TaskEnd): Outcome {
  switch (type) {
    case 'complete':
      return answer(data.response, data.steps, data.thinking);
    case 'error':
      return new BridgeFailure(data.message, 'permanent');
    case 'cancelled':
      return noAnswer('stopped');
  }
}

/** The same of a task that ended before somebody waited for it. One that has left nothing has ended with the backend. */
export function storedOutcome(row: MessageRow | null): Outcome {
  const end = row && detailsOf(row).end;
  if (!row || end === 'cut-off') return noAnswer('cutOff');
  if (end === 'error') return new BridgeFailure(row.content ?? '', 'permanent');
  if (end === 'cancelled' || end === 'interrupted') return noAnswer('stopped');
  return answer(row.content, stepsOf(row), row.thinking);
}

function answer(
  text: string | null | undefined,
  steps: AgentReply['steps'] = [],
  thinking?: string | null,
): Outcome {
  const content = (text ?? '').trim();
  return content ? { content, steps, thinking: thinking ?? '' } : noAnswer('empty');
}
