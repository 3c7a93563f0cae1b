/*
 * Turns the events of a runtime context into progress broadcasts for the clients. Each event finds
 * or creates the live turn of its task and speaker, changes its text, thinking or timeline, and
 * marks what changed. A short timer then sends the marked parts together, while replaced content
 * and errors send the segments at once. When the context reports the turn finished, what is left
 * goes out, the segments are kept and the live turns are forgotten.
 */
import { broadcast } from '../../../events/sse.ts';
import type { ContextListeners, RuntimeContext, TurnMeta } from '../../../runtime/session/types.ts';
import type { StreamedProgress } from '../../../shared/records/chat.ts';
import { appsOfTasks } from '../appChats.ts';
import { crewOfJob } from '../crewOf.ts';
import { isForNobody } from '../deletions.ts';
import { keepRunning } from './runningReplies.ts';
import { createTimeline, type Timeline } from './timeline.ts';
import { keepTurnSegments, segmentKey } from './turnSegments.ts';

/** Text reaches the clients at most this often; each time all of it, so that only the newest event counts. */
const GATHER_MS = 50;

/** What one speaker has streamed in the running turn. */
interface LiveTurn {
  meta: TurnMeta;
  timeline: Timeline;
  text: string;
  thinking: string;
  /** What has changed since the last broadcast. */
  changed: Set<'text' | 'thinking' | 'segments'>;
  /**
   * Null when no flush is waiting; `schedule` relies on that to start one.
   */
  timer: NodeJS.Timeout | null;
}

/** Streams the turns of a runtime context to the clients, straight past the progress intake. */
export function bridgeStreaming(ctx: RuntimeContext): void {
  // Belongs to this one context, keyed by task and speaker, so two speakers in the same task don't
  // mix their text.
  const turns = new Map<string, LiveTurn>();

  const follow = <Name extends StreamEvent>(
    name: Name,
    act: (turn: LiveTurn, event: Parameters<ContextListeners[Name]>[0]) => void,
  ) => {
    const listener = (event: Parameters<ContextListeners[Name]>[0]) => {
      // Without a task id there is neither a key for the turn nor anything a client could assign
      // the event to.
      if (!event.meta?.taskId) return;
      act(liveTurn(turns, event.meta), event);
    };
    ctx.on(name, listener as ContextListeners[Name]);
  };

  follow('agent/chunk', (turn, { text }) => {
    turn.text += text;
    turn.timeline.write('text', text);
    schedule(turn, 'text', 'segments');
  });
  follow('agent/reasoning-chunk', (turn, { text }) => {
    turn.thinking += text;
    turn.timeline.write('reasoning', text);
    schedule(turn, 'thinking', 'segments');
  });
  follow('agent/content-replaced', (turn, { previous, content }) => {
    // An empty `previous` has to stop here: endsWith('') is true and slice(0, -0) is '', so the
    // whole text would be lost.
    if (!previous) return;
    if (turn.text.endsWith(previous)) {
      // Replaces just the tail: with text "xyzabc", previous "abc" and content "abd" it becomes
      // "xyzabd".
      turn.text = turn.text.slice(0, -previous.length) + content;
      schedule(turn, 'text');
    }
    if (turn.timeline.replaceEnd(previous, content)) flushSegments(turn);
  });

  follow('agent/tool-pending', (turn, { name }) => {
    turn.timeline.announceTool(name);
    schedule(turn, 'segments');
  });
  follow('agent/tool-started', (turn, { name, args }) => {
    turn.timeline.startTool(name, args);
    schedule(turn, 'segments');
  });
  follow('agent/tool-finished', (turn, { name, error, result }) => {
    turn.timeline.finishTool(name, !error, result);
    schedule(turn, 'segments');
  });
  follow('agent/llm-retry', (turn, retry) => {
    turn.timeline.retry(retry);
    schedule(turn, 'segments');
  });

  follow('agent/llm-recovered', turn => {
    turn.timeline.recover();
    schedule(turn, 'segments');
  });

  follow('agent/notification', (turn, { notification }) => {
    turn.timeline.notify(notification);
    schedule(turn, 'segments');
  });
  follow('agent/notification-consumed', (turn, { deliveryId }) => {
    turn.timeline.markRead(deliveryId);
    schedule(turn, 'segments');
  });
  follow('agent/notification-withdrawn', (turn, { deliveryId }) => {
    if (turn.timeline.withdraw(deliveryId)) schedule(turn, 'segments');
  });

  follow('agent/error', turn => {
    if (turn.timeline.fail()) flushSegments(turn);
  });
  // Registered directly, not through `follow`, because it closes all live turns of the context and
  // not the one of a single speaker.
  ctx.on('agent/turn-finished', () => {
    for (const [key, turn] of turns) {
      const { segments } = turn.timeline;
      // Marked even if nothing was waiting, so that clients also get the state that finish()
      // leaves behind. That is why finish() runs before the flush.
      if (segments.length > 0) turn.changed.add('segments');
      turn.timeline.finish();
      flush(turn);
      // Kept under the same key as the live turn; `runTask` in the queue clears them by task id
      // when the task ends.
      if (segments.length > 0) keepTurnSegments(key, segments);
    }
    turns.clear();
  });
}

/** The events of a context that carry a turn's contents. */
type StreamEvent =
  | 'agent/chunk'
  | 'agent/reasoning-chunk'
  | 'agent/content-replaced'
  | `agent/tool-${'pending' | 'started' | 'finished'}`
  | 'agent/llm-retry'
  | 'agent/llm-recovered'
  | `agent/notification${'' | '-consumed' | '-withdrawn'}`
  | 'agent/error';

function liveTurn(turns: Map<string, LiveTurn>, meta: TurnMeta): LiveTurn {
  const key = segmentKey(meta.taskId!, speakerOf(meta));
  let turn = turns.get(key);
  if (!turn) {
    // Looked up once, when the speaker's first event arrives; later events reuse the stored meta.
    const crewId = meta.crewId ?? crewOfJob(meta.jobId) ?? undefined;
    turn = {
      meta: { ...meta, crewId },
      timeline: createTimeline(),
      text: '',
      thinking: '',
      changed: new Set(),
      timer: null,
    };
    turns.set(key, turn);
  }
  return turn;
}

const speakerOf = (meta: TurnMeta): string => meta.speakerId || meta.agentId || '';

function schedule(turn: LiveTurn, ...changes: ('text' | 'thinking' | 'segments')[]): void {
  for (const change of changes) turn.changed.add(change);
  // A running timer is left alone, not restarted. Otherwise a steady stream of chunks less than 50
  // ms apart would push the broadcast back for as long as it lasted.
  turn.timer ??= setTimeout(() => flush(turn), GATHER_MS);
}

/**
 * Also called directly at the end of a turn, so a waiting timer is cancelled first. Setting it to
 * null lets the next change start a new one.
 */
function flush(turn: LiveTurn): void {
  if (turn.timer) clearTimeout(turn.timer);
  turn.timer = null;
  if (turn.changed.has('text')) announce(turn, 'delta', { text: turn.text });
  if (turn.changed.has('thinking')) announce(turn, 'thinking_delta', { text: turn.thinking });
  if (turn.changed.has('segments')) flushSegments(turn);
  turn.changed.clear();
}

function flushSegments(turn: LiveTurn): void {
  // When called outside `flush`, this spares the waiting timer from sending the same segments
  // again.
  turn.changed.delete('segments');
  const { meta, timeline } = turn;
  // Comes before the check in `announce`, so the running reply is recorded even when its broadcast
  // is held back.
  keepRunning(meta, speakerOf(meta), timeline.segments);
  announce(turn, 'segments', { segments: timeline.segments });
}

function announce({ meta }: LiveTurn, type: StreamedProgress['type'], data: object): void {
  if (isForNobody(speakerOf(meta), meta.crewId)) return;
  broadcast('agent_progress', {
    taskId: meta.taskId!,
    agentId: speakerOf(meta),
    type,
    crewId: meta.crewId ?? null,
    appId: appsOfTasks.get(meta.taskId!),
    data: { ...data, agentName: meta.speakerName ?? null },
    timestamp: new Date().toISOString(),
  } as StreamedProgress);
}
