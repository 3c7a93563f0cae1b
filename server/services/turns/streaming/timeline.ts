import type { TurnNotification } from '../../../runtime/session/types.ts';
import type {
  NotificationSegment,
  StatusSegment,
  ToolSegment,
  TurnSegment,
} from '../../../shared/records/chat.ts';

const RESULT_CAP = 2000;

export type Timeline = ReturnType<typeof createTimeline>;

/** What a turn has said and done so far, in order, as the chat shows it. */
export function createTimeline(now: () => number = Date.now) {
  const segments: TurnSegment[] = [];
  const startedAt = new WeakMap<TurnSegment, number>();
  /** Tools that a broken stream had announced; they go away like its text. */
  const staleTools = new WeakSet<TurnSegment>();

  const add = (segment: TurnSegment) => {
    startedAt.set(segment, now());
    segments.push(segment);
  };
  const elapsed = (segment: TurnSegment) => now() - startedAt.get(segment)!;
  const isStale = (segment: TurnSegment) =>
    segment.type === 'text' || segment.type === 'reasoning' ? segment.stale : staleTools.has(segment);

  /** The waiting for a new attempt is over. */
  const settleRetry = (ok: boolean) => {
    const last = segments.at(-1);
    if (last?.type === 'status' && last.pending)
      Object.assign(last, { pending: false, ok, ms: elapsed(last) });
  };

  /** Something new arrives: the model is back, and writes anew what the broken stream had begun. */
  const resume = () => {
    settleRetry(true);
    for (let index = segments.length - 1; index >= 0; index--) {
      const segment = segments[index]!;
      if (isStale(segment)) segments.splice(index, 1);
      else if (segment.type !== 'status') return;
    }
  };

  const restoreStale = () => {
    const stale = segments.filter(isStale);
    for (const segment of stale) {
      if (segment.type === 'text' || segment.type === 'reasoning') segment.stale = false;
      staleTools.delete(segment);
    }
    return stale.length > 0;
  };

  return {
    segments,

    write(type: 'text' | 'reasoning', text: string) {
      resume();
      const last = segments.at(-1);
      if (last?.type === type) last.text += text;
      else add({ type, text, stale: false });
    },

    /** Answers whether the end of the newest text was `previous` and now is `content`. */
    replaceEnd(previous: string, content: string): boolean {
      const last = segments.at(-1);
      if (!previous || last?.type !== 'text' || !last.text.endsWith(previous)) return false;
      last.text = last.text.slice(0, -previous.length) + content;
      if (!last.text) segments.pop();
      return true;
    },

    announceTool(name: string) {
      resume();
      const last = segments.at(-1);
      // A stream that is tried again announces its tool again.
      if (last?.type === 'tool' && last.pending && last.name === name) return;
      add({ type: 'tool', name, params: null, ms: null, ok: true, result: null, pending: true });
    },

    startTool(name: string, params: Record<string, unknown>) {
      resume();
      const announced = announcedTool(segments, name);
      if (!announced) {
        add({ type: 'tool', name, params, ms: null, ok: true, result: null, pending: false });
        return;
      }
      Object.assign(announced, { params, pending: false });
      startedAt.set(announced, now());
    },

    finishTool(name: string, ok: boolean, result: string) {
      const unfinished = segments.filter(isTool).filter(tool => tool.name === name && tool.ms === null);
      const tool = unfinished.findLast(({ pending }) => !pending) ?? unfinished.at(-1);
      if (!tool) return;
      Object.assign(tool, {
        ms: elapsed(tool),
        ok,
        result: result.slice(0, RESULT_CAP) || null,
        pending: false,
      });
    },

    retry({ attempt, maxAttempt, delayMs, reason, hasPartial }: Retry) {
      markInterrupted(segments, staleTools, hasPartial);
      const last = segments.at(-1);
      if (last?.type === 'status' && last.pending)
        Object.assign(last, { attempt, maxAttempt, delayMs, reason });
      else add({ type: 'status', attempt, maxAttempt, delayMs, reason, pending: true, ok: true, ms: null });
    },

    recover() {
      settleRetry(true);
    },

    notify(notification: TurnNotification) {
      resume();
      add(notificationSegment(notification));
    },

    markRead(id: string) {
      const notice = segments.find(segment => isNotice(segment, id));
      if (notice) notice.pending = false;
    },

    /** Answers whether there was such a notice that nobody had read. */
    withdraw(id: string): boolean {
      const index = segments.findIndex(segment => isNotice(segment, id) && segment.pending);
      if (index >= 0) segments.splice(index, 1);
      return index >= 0;
    },

    /** The turn failed: what was written stays readable, and nothing is left running. Answers whether that changed anything. */
    fail(): boolean {
      const restored = restoreStale();
      const open = segments.filter(segment =>
        segment.type === 'tool' ? segment.ms === null : isPendingStatus(segment),
      );
      for (const segment of open) Object.assign(segment, { pending: false, ok: false, ms: elapsed(segment) });
      return restored || open.length > 0;
    },

    finish() {
      settleRetry(false);
      restoreStale();
      // A tool that was announced but never ran would be shown as coming for ever.
      const kept = segments.filter(segment => segment.type !== 'tool' || !segment.pending);
      segments.splice(0, segments.length, ...kept);
    },
  };
}

type Retry = Pick<StatusSegment, 'attempt' | 'maxAttempt' | 'delayMs' | 'reason'> & { hasPartial: boolean };

const isTool = (segment: TurnSegment) => segment.type === 'tool';
const isPendingStatus = (segment: TurnSegment) => segment.type === 'status' && segment.pending;
const isNotice = (segment: TurnSegment, id: string): segment is NotificationSegment =>
  segment.type === 'notification' && segment.id === id;

/** Greys what the broken stream had written, back to the last thing that was complete. */
function markInterrupted(
  segments: TurnSegment[],
  staleTools: WeakSet<TurnSegment>,
  hasPartial: boolean,
): void {
  for (const segment of segments.toReversed()) {
    if (segment.type === 'tool' && segment.pending) staleTools.add(segment);
    else if (hasPartial && (segment.type === 'text' || segment.type === 'reasoning')) segment.stale = true;
    else return;
  }
}

/** Tools run in the order in which the model named them: the first of the newest batch is next. */
function announcedTool(segments: TurnSegment[], name: string): ToolSegment | undefined {
  const batch = segments.slice(segments.findLastIndex(segment => !isTool(segment)) + 1);
  const isAnnounced = (segment: TurnSegment): segment is ToolSegment =>
    segment.type === 'tool' && segment.pending && segment.name === name;
  return batch.find(isAnnounced) ?? segments.findLast(isAnnounced);
}

function notificationSegment(notification: TurnNotification): NotificationSegment {
  const { id, kind, fromAgentId, fromName, text, content, timestamp, pending } = notification;
  const isBudget = kind === 'budget_exhausted' || kind === 'budget_renewed';
  const { steps = null, windowSize = null, continuation } = notification;
  return {
    type: 'notification',
    id,
    kind,
    fromAgentId: fromAgentId ?? null,
    fromName: fromName ?? null,
    text: text ?? '',
    content: content ?? '',
    timestamp: timestamp ?? null,
    pending: pending === true,
    ...(isBudget && { steps, windowSize }),
    ...(isBudget && continuation && { continuation }),
  };
}
