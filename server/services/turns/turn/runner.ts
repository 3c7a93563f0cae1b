import { runTransaction } from '../../../models/db.ts';
import { keepTrying } from '../../../models/keepTrying.ts';
import { setMessageState } from '../../../models/messageLog.ts';
import { noteEnding } from '../../../runtime/conversation/index.ts';
import { translateLlmError } from '../../../runtime/llm/index.ts';
import type { WishEnding } from '../../../runtime/session/types.ts';
import { modelFaultOf } from '../../../runtime/turn/index.ts';
import type { TurnResult } from '../../../runtime/turn/types.ts';
import type { Acceptance, TurnSegment } from '../../../shared/records/chat.ts';
import { nameOfFailure } from '../../../shared/refusal.ts';
import { parseAgentMd } from '../../../storage/personas/index.ts';
import { saveTurnMemory } from '../../knowledge/index.ts';
import { takeTurnSegments } from '../streaming/turnSegments.ts';
import { isPlainChat, type TurnMessage } from '../turnMessage.ts';
import { CANCELLED_MESSAGE, INTERRUPTION, PROGRAM_END, type TurnReport } from '../turnReport.ts';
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
  /** Whether a task has been accepted whose turn has not begun. */
  isToCome: (taskId: string) => boolean;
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
  const isCutOff = end.type === 'cancelled' && signal.reason === PROGRAM_END;
  const isUnanswered =
    end.type === 'cancelled' && !interrupted && !end.data.response.trim() && !segments?.length;
  const ending = interrupted ? null : endingOf(end, { isCutOff, segments });
  const { messageId } = message;
  if (messageId && (isUnanswered || ending)) {
    keepTrying(() =>
      runTransaction(() => {
        if (isUnanswered) setMessageState(messageId, 'dropped');
        if (ending && isPlainChat(message)) noteEnding(messageId, ending);
      }),
    );
  }
  report.end(end.type, {
    ...end.data,
    durationMs,
    segments,
    ...(interrupted && { interrupted }),
    ...(isCutOff && { isCutOff }),
  } as never);
  report.status('idle');
  if (end.type === 'complete' && end.data.turnReason === 'stop' && end.data.response) {
    remember(turn, end.data.response);
  }
}

type End = ReturnType<typeof describeEnd | typeof describeFailure> | typeof CANCELLED;

/** Why the user has no whole answer; null when they have one. */
function endingOf(
  { type, data }: End,
  { isCutOff, segments }: { isCutOff: boolean; segments: TurnSegment[] | null },
): WishEnding | null {
  const at = new Date().toISOString();
  if (type === 'cancelled') return { type: isCutOff ? 'cut-off' : 'stopped', at };
  if (type === 'complete') return data.end ? { type: data.end as WishEnding['type'], at } : null;
  // What a model had written before it failed never came into the conversation.
  const last = segments?.at(-1);
  return { type, at, reason: data.message, ...(last?.type === 'text' && { said: last.text }) };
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
