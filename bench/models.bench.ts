/*
 * Times what a chat client adds to a model call, directly and through the gateway, beside Node's
 * plain HTTP client against the same model. The model runs as a child process and writes into each
 * token when it received the request and when it sent the token; `measure` sets these against its
 * own clock, so the model's working time drops out. One entry becomes two calls, which
 * `throughClient` gives the same `Ask` shape as `bare`, so one loop can time them alike. The last
 * part starts the gateway and a bare Node server in turn and polls each until it answers.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { get, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LlmCall } from '../server/runtime/llm/types.ts';
import { median, report } from './measure.ts';
import { now } from './programs/timedModel.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
// Has to come before the dynamic imports: static ones would load the server modules first, and a
// module that reads the variable while loading would miss it.
process.env.VANTREL_DATA_DIR = dataDir;
const { streamChat } = await import('../server/runtime/llm/index.ts');
const { ensureProxy, releaseProxy, viaDirect, viaProxy } = await import(
  '../server/runtime/llmProxy/index.ts'
);
const { saveModels } = await import('../server/storage/models/index.ts');
const print = console.log;
// Drops log lines that begin with `[` and keeps the rest; `print` is the unfiltered original.
console.log = (line: string) => {
  if (!line.startsWith('[')) print(line);
};

const model = spawn(process.execPath, [join(import.meta.dirname, 'programs', 'timedModel.ts')], {
  stdio: ['ignore', 'pipe', 'inherit'],
});
/**
 * The child prints its address only once it listens, so this wait also makes sure that the first
 * request finds a server.
 */
const [address] = await once(model.stdout, 'data');
const baseUrl = String(address).trim();

interface Question {
  tokens: number;
  /** Milliseconds between two tokens. */
  pause: number;
  /** What the conversation so far weighs. */
  content: string;
}

type Ask = (question: Question, onToken: (text: string) => void) => Promise<void>;

const throughClient =
  (call: LlmCall): Ask =>
  async (question, onToken) => {
    // The model reads `tokens` and `pause` from the first message, so they travel there as extra
    // fields beside `role` and `content`.
    const messages = [{ role: 'user' as const, ...question }];
    for await (const chunk of streamChat({ ...call, messages })) {
      if (chunk.type === 'content') onToken(chunk.text);
    }
  };

/** Node's own HTTP client, which only picks the times out of the bytes. */
const bare: Ask = async (question, onToken) => {
  const req = request(`${baseUrl}/chat/completions`, { method: 'POST' });
  req.end(JSON.stringify({ messages: [question] }));
  const [res] = await once(req, 'response');
  // One chunk may carry several events, and each match then counts as a token of its own. A token
  // is found only when its `content` stands whole within one chunk.
  for await (const bytes of res) {
    for (const [, text] of String(bytes).matchAll(/"content":"([^"]+)"/g)) onToken(text!);
  }
};

/** What a road adds: to a request, there and back to its first token, and to each further token. */
interface Added {
  request: number[];
  token: number[];
  /** Tokens that came together with the one before. */
  glued: number;
}

async function measure(ask: Ask, question: Question, times: number): Promise<Added> {
  const added: Added = { request: [], token: [], glued: 0 };
  for (let i = 0; i < times; i++) {
    const asked = now();
    let last = 0;
    // `last` stays 0 until the first token, which is how that one is told from the further tokens.
    await ask(question, text => {
      const arrived = now();
      const [received = 0, sent = 0] = text.split(' ').map(Number);
      // The way there plus the way back: asked at 100, received at 103, sent at 104 and arrived at
      // 106 gives 3 + 2 = 5 ms; the 1 ms inside the model is left out.
      if (last === 0) added.request.push(received - asked + arrived - sent);
      else {
        added.token.push(arrived - sent);
        // With a pause of 8 ms, a token less than 2 ms behind the one before counts as glued:
        // something on the way held the earlier one back.
        if (arrived - last < question.pause / 4) added.glued++;
      }
      last = arrived;
    });
  }
  return added;
}

const entry = { id: 'm', name: 'm', provider: 'openai', model: 'm', baseUrl, apiKey: 'key' };
saveModels({ llms: [entry] });
const lease = await ensureProxy();
const roads: [string, Ask][] = [
  ['directly', throughClient(viaDirect(entry))],
  ['through the gateway', throughClient(viaProxy(entry, lease))],
];
for (const [size, content] of [
  ['a short request', 'Hi'],
  ['a request of 200 KB', 'Long text. '.repeat(18_000)],
] as const) {
  const question = { tokens: 1, pause: 0, content };
  // Warms up all three ways with 50 requests each and drops the figures, so that connection set-up
  // and compiling weigh less on the 200 that count.
  for (const ask of [bare, ...roads.map(([, road]) => road)]) await measure(ask, question, 50);
  const base = await measure(bare, question, 200);
  for (const [name, ask] of roads) {
    const added = await measure(ask, question, 200);
    report(`added to ${size}, ${name}`, median(added.request), median(base.request), 'ms');
  }
}

/**
 * Two answers of 250 tokens give 2 × 249 = 498 token times, as the first token of an answer counts
 * for the request.
 */
const answer = { tokens: 250, pause: 8, content: 'Hi' };
const base = await measure(bare, answer, 2);
for (const [name, ask] of roads) {
  const added = await measure(ask, answer, 2);
  report(`added to a token, ${name}`, median(added.token), median(base.token), 'ms');
  print(`  glued together: ${added.glued} of ${added.token.length}; bare ${base.glued}`);
}
releaseProxy(lease);

const PORT = 18_999;

/** Milliseconds from the start of a program to its first answer. */
async function startTime([program = '', ...args]: string[]): Promise<number> {
  const started = now();
  const env = { ...process.env, VANTREL_NODE: process.execPath };
  const child = spawn(program, args, { stdio: 'ignore', env });
  // Polls with 1 ms between tries, so the result is as coarse as that pause plus one request.
  while (!(await answers())) await sleep(1);
  const time = now() - started;
  child.kill();
  // The next program listens on the same port, so this one must be gone first.
  await once(child, 'exit');
  return time;
}

const answers = () =>
  new Promise<boolean>(resolve => {
    // Any response counts as an answer, whatever its status, and a refused connection as none yet.
    // Without an agent each try opens its own connection, and `resume` drains the body so that the
    // response can end.
    get({ port: PORT, host: '127.0.0.1', path: '/health/liveliness', agent: false }, res => {
      res.resume();
      resolve(true);
    }).on('error', () => resolve(false));
  });

const dist = join(import.meta.dirname, '..', 'litellm-dist');
const gateway = join(dist, readdirSync(dist)[0]!, 'vantrel-litellm', 'vantrel-litellm');
const configFile = join(dataDir, 'litellm-proxy', 'config.yaml');
const bareServer = `require('node:http').createServer((_, res) => res.end()).listen(${PORT}, '127.0.0.1')`;
const times = { ours: [] as number[], bare: [] as number[] };
// The two programs take turns, so a machine that grows slower or faster during the run affects
// both alike.
for (let round = 0; round < 21; round++) {
  times.bare.push(await startTime([process.execPath, '--eval', bareServer]));
  times.ours.push(await startTime([gateway, '--config', configFile, '--port', String(PORT)]));
}
report('start of the gateway to its first answer', median(times.ours), median(times.bare), 'ms');

model.kill();
rmSync(dataDir, { recursive: true });
process.exit();
