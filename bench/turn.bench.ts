/*
 * Measures what the agent loop itself costs, with a model that answers at once so that no network
 * is involved. First it times one step of a turn with a short and a long session log, beside
 * reading the same model stream without the loop. Then it runs 1,000 turns in one runtime and
 * compares heap, abort listeners and timers after turn 100 and turn 1,000, to show whether
 * anything piles up. The second part needs Node started with `--expose-gc`.
 */
import { getEventListeners } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ModelStream } from '../server/runtime/llm/types.ts';
import type { RuntimeContext } from '../server/runtime/session/types.ts';
import type { TurnOptions } from '../server/runtime/turn/types.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
process.env.VANTREL_DATA_DIR = dataDir;
const { createRuntime } = await import('../server/runtime/session/runtimeContext.ts');
const { runTurn } = await import('../server/runtime/turn/index.ts');
const report = console.log;
console.log = () => {};

const llm = {
  baseUrl: 'http://model.test/v1',
  apiKey: '',
  model: 'm',
  official: null,
  reasoningEffort: null,
  thinking: null,
};
const TOOLS = 90;
const SENTENCE = 'The report of the third quarter lists every branch with its turnover. ';

/** Calls one tool in each of `steps` answers and then ends; it answers at once. */
function instantModel(steps: number): ModelStream {
  // Lives on across calls, so each turn needs a model of its own. With 100 steps it is called 101
  // times: 100 answers with a tool call and one without, which ends the turn.
  let step = 0;
  return async function* () {
    step++;
    for (let i = 0; i < 20; i++) yield { type: 'content', text: 'word ' };
    if (step <= steps) {
      const id = `call_${step}`;
      yield { type: 'tool_calls', toolCalls: [{ id, name: 'tool_1', arguments: `{"n":${step}}` }] };
    }
    yield { type: 'done', finishReason: 'stop', usage: null };
  };
}

function registerTools(ctx: RuntimeContext): void {
  for (let i = 0; i < TOOLS; i++) {
    ctx.tools.register(`tool_${i}`, {
      description: SENTENCE.repeat(2),
      parameters: { type: 'object', properties: { n: { type: 'number' } } },
      execute: () => SENTENCE.repeat(5),
    });
  }
}

/** A history of questions, tool calls, results and answers. */
function fillSession(ctx: RuntimeContext, events: number): void {
  ctx.sessions.reset('s');
  // Four events a round, so `events` is rounded up to a multiple of four; 1,000 makes 250 rounds,
  // and the closing question comes on top.
  for (let i = 0; i < events; i += 4) {
    const id = `old_${i}`;
    ctx.sessions.append('s', { type: 'user/message', content: SENTENCE });
    ctx.sessions.append('s', {
      type: 'assistant/message',
      toolCalls: [{ id, name: 'tool_1', arguments: '{"n":1}' }],
    });
    // Carries the id of the call before it; the pair must match for the history to make sense to a
    // model.
    ctx.sessions.append('s', { type: 'tool/result', toolCallId: id, name: 'tool_1', content: SENTENCE });
    ctx.sessions.append('s', { type: 'assistant/message', content: SENTENCE });
  }
  ctx.sessions.append('s', { type: 'user/message', content: 'Go on.' });
}

async function timeOf(steps: number, run: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return (performance.now() - startedAt) / steps;
}

/**
 * The fastest of ten rounds is the one least disturbed by garbage collection and other programs.
 */
const best = (times: number[]) => Math.min(...times);
const steps = 100;

async function stepTimes(events: number): Promise<{ loop: number; bare: number }> {
  const loop: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < 10; round++) {
    // A new runtime for each round, so nothing left by the last one adds to the time.
    const ctx = createRuntime();
    registerTools(ctx);
    fillSession(ctx, events);
    const options: TurnOptions = { llm, llmStream: instantModel(steps), contextLimit: 1_000_000 };
    // Divides by 101, the number of model calls, not by the 100 tool calls.
    loop.push(await timeOf(steps + 1, () => runTurn(ctx, 's', options)));
    // The model above has used up its steps, so the baseline gets a fresh one and makes the same
    // 101 calls.
    const stream = instantModel(steps);
    bare.push(
      await timeOf(steps + 1, async () => {
        for (let i = 0; i <= steps; i++) {
          for await (const _ of stream({ ...llm, messages: [] })) {
            // Only read.
          }
        }
      }),
    );
  }
  return { loop: best(loop), bare: best(bare) };
}

for (const events of [4, 1000]) {
  const { loop, bare } = await stepTimes(events);
  report(
    `one step, log of ${events} events: ${loop.toFixed(3)} ms; the bare stream ${bare.toFixed(3)} ms (${(loop / bare).toFixed(0)}x)`,
  );
}

interface Footprint {
  heap: number;
  listeners: number;
  timers: number;
}

function footprint(signal: AbortSignal): Footprint {
  // Collects garbage first, so the heap figure shows what is still held and not what merely awaits
  // collection.
  globalThis.gc!();
  return {
    heap: process.memoryUsage().heapUsed,
    listeners: getEventListeners(signal, 'abort').length,
    timers: process.getActiveResourcesInfo().filter(name => name === 'Timeout').length,
  };
}

// One agent's context serves all its turns; its tools are registered anew before each.
const ctx = createRuntime();
/**
 * One signal serves all turns: a turn that left its abort listener behind would raise the count by
 * one each time.
 */
const { signal } = new AbortController();
const marks = new Map<number, Footprint>();
for (let turn = 1; turn <= 1000; turn++) {
  registerTools(ctx);
  // Starts the session over with 40 old events, so the log itself can't make the heap grow from
  // turn to turn.
  fillSession(ctx, 40);
  await runTurn(ctx, 's', { llm, llmStream: instantModel(5), signal });
  // The mark at turn 100 leaves out the growth of the start, such as compiled code and filled
  // caches.
  if (turn === 100 || turn === 1000) marks.set(turn, footprint(signal));
}
const [early, late] = [marks.get(100)!, marks.get(1000)!];
const mb = (bytes: number) => (bytes / 1e6).toFixed(2);
// A ratio near 1 means that 900 further turns left nothing behind; 30 MB after 20 MB would read
// 1.500.
report(
  `memory after 1,000 turns over that after 100: ${(late.heap / early.heap).toFixed(3)} (${mb(late.heap)} / ${mb(early.heap)} MB); ` +
    `listeners ${late.listeners} / ${early.listeners}, timers ${late.timers} / ${early.timers}`,
);
rmSync(dataDir, { recursive: true });
