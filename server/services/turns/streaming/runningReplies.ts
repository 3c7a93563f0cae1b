import { runTransaction } from '../../../models/db.ts';
import { addMessage, crewAddress, dropQuestion } from '../../../models/messageLog.ts';
import { deleteRunningReply, listRunningReplies, saveRunningReply } from '../../../models/runningReplies.ts';
import type { TurnMeta } from '../../../runtime/session/types.ts';
import type { RunningReply, TurnSegment } from '../../../shared/records/chat.ts';
import { appsOfTasks } from '../appChats.ts';
import { segmentKey } from './turnSegments.ts';

/** A crash costs at most what was written in this time. */
const MAX_REST_MS = 1000;
/** Of a short reply it costs far less, as it rests a millisecond for so many letters that are kept anew each time. */
const CHARS_PER_MS = 100;

interface Running {
  reply: RunningReply;
  /** How much was kept the last time. */
  size: number;
  saving: NodeJS.Timeout | null;
}

/** Replies that are being written, for pages that are opened now. */
const replies = new Map<string, Running>();
/** When the turns that are under way began. */
export const turnStarts = new Map<string, string>();

/** Whether somebody works on a task right now; in a crew, whichever of its members. */
export const isUnderWay = (taskId: string): boolean => turnStarts.has(taskId);

/**
 * Takes in how far a reply has come. What works for a job leaves nothing in a chat when it is killed, and what an app's page
 * hears is in no chat at all.
 */
export function keepRunning(meta: TurnMeta, agentId: string, segments: TurnSegment[]): void {
  const { taskId = '', jobId } = meta;
  if (appsOfTasks.has(taskId)) return;
  const key = segmentKey(taskId, agentId);
  const running = replies.get(key) ?? begin(key, meta, agentId);
  running.reply.segments = segments;
  if (!jobId) running.saving ??= setTimeout(save, restOf(running), key).unref();
}

function begin(key: string, { taskId = '', crewId, jobId }: TurnMeta, agentId: string): Running {
  const startedAt = turnStarts.get(taskId) ?? new Date().toISOString();
  const reply = { taskId, agentId, crewId: crewId ?? null, jobId, startedAt, segments: [] };
  const running: Running = { reply, size: 0, saving: null };
  replies.set(key, running);
  return running;
}

/** The speaker of a task begins only now, below what was just noted. */
export function beginAnew(taskId: string, agentId: string): void {
  if (!turnStarts.has(taskId)) return;
  const startedAt = new Date().toISOString();
  turnStarts.set(taskId, startedAt);
  const running = replies.get(segmentKey(taskId, agentId));
  if (running) running.reply.startedAt = startedAt;
}

const restOf = ({ size }: Running) => Math.min(size / CHARS_PER_MS, MAX_REST_MS);

function save(key: string): void {
  const running = replies.get(key);
  if (!running) return;
  running.saving = null;
  try {
    running.size = saveRunningReply(running.reply);
  } catch (error) {
    console.warn('[AgentProgress] A running reply could not be kept:', (error as Error).message);
  }
}

/** Those of an agent in its own chat, or of a crew. */
export function runningRepliesOf(chat: { agentId?: string; crewId?: string }): RunningReply[] {
  const isOfChat = ({ agentId, crewId }: RunningReply) =>
    chat.crewId ? crewId === chat.crewId : !crewId && agentId === chat.agentId;
  return [...replies.values()].map(({ reply }) => reply).filter(isOfChat);
}

/** The reply of one speaker is stored, or the whole task is over. */
export function endRunning(taskId: string, agentId?: string): void {
  for (const [key, { reply }] of replies) {
    if (reply.taskId === taskId && (!agentId || reply.agentId === agentId)) replies.delete(key);
  }
  deleteRunningReply(taskId, agentId);
}

/** Puts into the history what a backend that was killed had written of its replies; answers them. */
export function storeCutReplies(): RunningReply[] {
  return runTransaction(() => {
    const cut = listRunningReplies();
    for (const { taskId, agentId, crewId, startedAt, segments } of cut) {
      deleteRunningReply(taskId, agentId);
      if (segments.length === 0) continue;
      const texts = segments.flatMap(segment => (segment.type === 'text' ? segment.text : []));
      addMessage({
        type: 'chat',
        from: agentId,
        to: crewId ? crewAddress(crewId) : 'dashboard',
        content: texts.join('\n\n'),
        taskId,
        crewId,
        segments: segments.map(settled),
        details: { startedAt, end: 'cut-off' },
      });
    }
    for (const { taskId, segments } of cut) if (segments.length === 0) dropQuestion(taskId);
    return cut;
  });
}

/** Nothing goes on any more in a timeline whose backend has ended. */
function settled(segment: TurnSegment): TurnSegment {
  switch (segment.type) {
    case 'tool':
    case 'status':
      return segment.pending || segment.ms === null
        ? { ...segment, pending: false, ok: false, ms: segment.ms ?? 0 }
        : segment;
    case 'notification':
      return segment;
    default:
      return { ...segment, stale: false };
  }
}
