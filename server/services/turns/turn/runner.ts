import { keepTrying } from '../../../models/keepTrying.ts';
import { setMessageState } from '../../../models/messageLog.ts';
import { translateLlmError } from '../../../runtime/llm/index.ts';
import { modelFaultOf } from '../../../runtime/turn/index.ts';
import type { TurnResult } from '../../../runtime/turn/types.ts';
import type { Acceptance } from '../../../shared/records/chat.ts';
import { nameOfFailure } from '../../../shared/refusal.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
import { saveTurnMemory } from '../../knowledge/index.ts';
import { takeTurnSegments } from '../streaming/turnSegments.ts';
import type { TurnMessage } from '../turnMessage.ts';
import { CANCELLED_MESSAGE, INTERRUPTION, type TurnReport } from '../turnReport.ts';
import { runtimeOf } from './runtimes.ts';
import { workOn } from './work.ts';

/** A message whose agent is free to work on it. */
export interface MessageTurn {
  taskId: string;
  agentId: string;
  message: TurnMessage;
  signal: AbortSignal;
  report: TurnReport;
  /** Queues a message that this turn had taken but not read. */
  requeue: (message: TurnMessage) => Promise<Acceptance>;
}

/** The end of a turn that was cancelled before it had begun to work. */
const CANCELLED = { type: 'cancelled', data: { message: CANCELLED_MESSAGE, response: '' } } as const;

/** Runs the turn of one message and reports how it ended. */
export async function runMessageTurn(turn: MessageTurn): Promise<void> {
  const { taskId, agentId, message, signal, report } = turn;
  const startedAt = performance.now();
  const end = await workOn(turn)
    .then(describeEnd)
    .catch((error: Error) => (signal.aborted ? CANCELLED : describeFailure(error)));
  const durationMs = Math.round(performance.now() - startedAt);
  // What is still on its way to the clients goes out now, and the timeline is complete.
  runtimeOf(agentId).raise('agent/turn-finished', {
    sessionId: agentId,
    reason: end.type,
    meta: { taskId, agentId },
  });
  const segments = takeTurnSegments(taskId, agentId);
  const interrupted = end.type === 'cancelled' && signal.reason === INTERRUPTION;
  if (end.type === 'cancelled' && !interrupted && !end.data.response.trim() && !segments?.length) {
    const { messageId } = message;
    if (messageId) keepTrying(() => setMessageState(messageId, 'dropped'));
  }
  report.end(end.type, {
    ...end.data,
    durationMs,
    segments,
    ...(interrupted && { interrupted }),
  } as never);
  report.status('idle');
  if (end.type === 'complete' && end.data.turnReason === 'stop' && end.data.response) {
    remember(turn, end.data.response);
  }
}

/** Nobody waits for it, and without it the reply is as good. What the page of an app asks for isn't the user's to remember. */
function remember({ agentId, message }: MessageTurn, reply: string): void {
  if (message.appId) return;
  const agent = parseAgentMd(agentId);
  if (!agent || agent.memory === false) return;
  saveTurnMemory(agentId, message.content, reply).catch(error =>
    console.warn('[NodeRuntimeChat] 记忆写入失败:', (error as Error).message),
  );
}

function describeEnd(result: TurnResult) {
  const { reason, content, partial, cause, trail, llmMs, llmCalls, thinking, finishReason = null } = result;
  if (reason === 'cancelled') {
    return { type: 'cancelled', data: { message: CANCELLED_MESSAGE, response: partial ?? '' } } as const;
  }
  if (reason === 'error') {
    console.error('[NodeRuntimeChat] The model failed:', cause);
    const text = translateLlmError(cause);
    return { type: 'error', data: { response: text, message: text, ...nameOfFailure(cause) } } as const;
  }
  const data = {
    response: content ?? '',
    steps: trail,
    llmMs,
    llmCalls,
    thinking,
    finishReason,
    turnReason: reason,
    end: modelFaultOf(result),
  };
  return { type: 'complete', data } as const;
}

function describeFailure(error: Error) {
  console.error('[NodeRuntimeChat] 执行失败:', error);
  const { message } = error;
  return { type: 'error', data: { response: message, message, ...nameOfFailure(error) } } as const;
}
