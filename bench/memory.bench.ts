/*
 * Measures the store of conversation events and the start of a turn, with chats of up to 100,000
 * events in a temporary database. The first half compares storing, searching and reading with the
 * bare SQL statement. The second half starts turns in a long and a short chat and compares the
 * two, to show whether the length of the history matters. fillChat builds the chats through the
 * store itself, with summaries and reviews, so they have the shape that a turn expects.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ConversationScope } from '../server/runtime/conversation/types.ts';
import type { LlmCall } from '../server/runtime/llm/types.ts';
import type { NewSessionEvent } from '../server/runtime/session/types.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
// Set before the server is imported. The imports at the top are types only and load nothing at run
// time.
process.env.VANTREL_DATA_DIR = dataDir;
const { initDb, queryAll, queryRun, runTransaction } = await import('../server/models/db.ts');
const { createRuntime } = await import('../server/runtime/session/runtimeContext.ts');
const { runTurn } = await import('../server/runtime/turn/index.ts');
const { append, contextProtocol, listActiveEvents, prepareScope } = await import(
  '../server/runtime/conversation/index.ts'
);
const store = await import('../server/runtime/conversation/store/index.ts');
/**
 * Keeps the real console.log for the results; everything else that logs stays silent until the
 * end.
 */
const report = console.log;
console.log = () => {};
initDb();

const SENTENCE = 'The report of the third quarter lists every branch with its turnover. ';

/** Questions and answers with a tool call between them. */
function eventAt(i: number): NewSessionEvent {
  const text = `${i} ${SENTENCE.repeat(8)}`;
  // Four events make one exchange, and a result must name the call just before it: event 5 makes
  // the call c5 and event 6 answers it. The call has no text, so a word of SENTENCE stands in
  // three of four events.
  switch (i % 4) {
    case 0:
      return { type: 'user/message', content: text };
    case 1:
      return { type: 'assistant/message', toolCalls: [{ id: `c${i}`, name: 'look', arguments: '{"n":1}' }] };
    case 2:
      return { type: 'tool/result', toolCallId: `c${i - 1}`, name: 'look', content: text, rawContent: text };
    default:
      return { type: 'assistant/message', content: text };
  }
}

/** A chat in which every hundred events were summarised and reviewed. */
function fillChat(agentId: string, length: number): ConversationScope {
  const scope = { agentId };
  prepareScope(scope);
  runTransaction(() => {
    let first: ReturnType<typeof append> | undefined;
    for (let i = 0; i < length; i++) {
      const event = append(agentId, eventAt(i));
      first ??= event;
      // Closes a range at events 99, 199 and so on, except within the last 30. A chat of 240 gets
      // two ranges and keeps 40 events without a summary; one of 100,000 keeps its last 100. As 99
      // leaves 3 when divided by 4, a range ends with an answer and doesn't part a call from its
      // result.
      if (i % 100 !== 99 || i > length - 30) continue;
      const range = {
        startSeq: first.seq,
        startEventId: first.eventId,
        endSeq: event.seq,
        endEventId: event.eventId,
      };
      // The segment is created, then given its text, then reviewed, since the review names the
      // segment's id.
      const { segmentId } = store.createPendingSegment(scope, range);
      store.commitSegment(scope, segmentId, SENTENCE.repeat(30));
      review(scope, first.eventId, segmentId);
      // Makes the next event the start of the next range, so ranges neither overlap nor leave a
      // gap.
      first = undefined;
    }
  });
  return scope;
}

function review(scope: ConversationScope, eventId: string, segmentId: string): void {
  // The event cited is the first of its range, at 0, 100 and so on, which is a user's message that
  // does contain this sentence.
  const cited = { text: SENTENCE, eventId };
  store.beginReview(scope);
  store.completeReview(scope, {
    goal: cited,
    constraints: [cited, cited],
    verifiedDone: [cited, cited],
    unfinished: [cited],
    nextStep: SENTENCE,
    uncertainties: [],
    tasks: [{ taskId: `task of ${segmentId}`, text: SENTENCE, originEventId: eventId, status: 'completed' }],
    durable: [cited],
    reviewedSegmentId: segmentId,
    reviewedAt: new Date().toISOString(),
  });
  store.resume(scope);
}

/** The median of many runs, in milliseconds. */
function timeOf(runs: number, run: (i: number) => unknown): number {
  // Nothing is awaited, so this suits only work that is done when run returns. With 200 runs the
  // answer is the time at index 100 of the sorted list.
  const times = Array.from({ length: runs }, (_, i) => {
    const startedAt = performance.now();
    run(i);
    return performance.now() - startedAt;
  });
  return times.sort((a, b) => a - b)[Math.floor(runs / 2)]!;
}

function compare(name: string, ours: number, bare: number): void {
  report(
    `${name}: ${ours.toFixed(3)} ms, the bare statement ${bare.toFixed(3)} ms, ${(ours / bare).toFixed(2)} times`,
  );
}

const scope = fillChat('large', 100_000);

/**
 * The bare rows go to an agent of their own, so they don't end up among the events of 'large' that
 * are searched later.
 */
const INSERT = `INSERT INTO runtime_context_events (event_id, agent_id, seq, event_type, role, content, payload_json,
  timestamp) VALUES (?, 'bare', ?, 'user/message', 'user', ?, '{}', '2030-01-01T00:00:00.000Z')`;
const text = SENTENCE.repeat(8);
const stored = timeOf(500, () => append('large', { type: 'user/message', content: text }));
compare(
  'store an event',
  stored,
  timeOf(500, i => queryRun(INSERT, [`bare-${i}`, i, text])),
);

const SELECT = 'SELECT * FROM runtime_context_events WHERE agent_id = ?';
/**
 * A word found everywhere fills the limit after a few of the newest rows. One found nowhere makes
 * the statement go through the whole chat, which is why it gets 5 runs instead of 200.
 */
const SEARCH = `${SELECT} AND (content LIKE ? OR raw_content LIKE ?) ORDER BY seq DESC LIMIT 21`;
for (const [where, query, runs] of [
  ['everywhere', 'quarter', 200],
  ['nowhere', 'needle', 5],
] as const) {
  const pattern = `%${query}%`;
  const found = timeOf(runs, () => store.search(scope, { query }));
  compare(
    `search what stands ${where}`,
    found,
    timeOf(runs, () => queryAll(SEARCH, ['large', pattern, pattern])),
  );
}

/**
 * Starts at another place each time, from 0 up to 79,600, so the reads are spread over the chat
 * and don't reach its end.
 */
const read = timeOf(200, i => store.read(scope, { afterSeq: i * 400, limit: 50 }));
const RANGE = `${SELECT} AND seq > ? ORDER BY seq LIMIT 51`;
compare(
  'read 50 events',
  read,
  timeOf(200, i => queryAll(RANGE, ['large', i * 400])),
);

/** From the user's message to the first request, with a model that answers at once. */
async function startTurn(chat: ConversationScope): Promise<number> {
  // A new runtime for each turn, so the session 's' begins empty and has to be filled from the
  // stored chat, which is part of the time.
  const ctx = createRuntime();
  let asked = 0;
  const startedAt = performance.now();
  prepareScope(chat);
  ctx.sessions.append('s', { type: 'system/message', content: SENTENCE });
  for (const event of listActiveEvents(chat)) ctx.sessions.append('s', event);
  ctx.sessions.append('s', { type: 'user/message', content: SENTENCE });
  await runTurn(ctx, 's', {
    llm: { model: 'm' } as LlmCall,
    llmStream: async function* () {
      // A generator's body runs only when somebody reads from it, so this is the moment the turn
      // asks the model. What the turn does afterwards is awaited but not counted.
      asked = performance.now();
      yield { type: 'content', text: 'Yes.' };
    },
    contextScope: chat,
    contextProtocol,
    historyBudget: 44_800,
  });
  return asked - startedAt;
}

/**
 * Both lengths leave exactly 40 events without a summary, so the chats differ only in how much
 * lies summarised before them: 20,000 events or 200.
 */
const long = fillChat('long', 20_040);
const short = fillChat('short', 240);
const times = { long: [] as number[], short: [] as number[] };
// Long and short take turns, so a change in the machine's speed affects both alike.
for (let round = 0; round < 200; round++) {
  times.long.push(await startTurn(long));
  times.short.push(await startTurn(short));
}
/**
 * Needs a list of even length, since half of an odd one is no index; here there are 200 times, so
 * it takes index 100.
 */
const median = (list: number[]) => list.sort((a, b) => a - b)[list.length / 2]!;
const [inLong, inShort] = [median(times.long), median(times.short)];
report(
  `start a turn after 20,000 events: ${inLong.toFixed(2)} ms, after 200: ${inShort.toFixed(2)} ms, ${(inLong / inShort).toFixed(2)} times`,
);
rmSync(dataDir, { recursive: true, force: true });
process.exit();
