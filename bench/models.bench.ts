import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { get, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LlmCall } from '../server/runtime/llm/types.ts';
import { now } from './timedModel.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
process.env.VANTREL_DATA_DIR = dataDir;
const { streamChat } = await import('../server/runtime/llm/index.ts');
const { ensureProxy, releaseProxy, viaDirect, viaProxy } = await import(
  '../server/runtime/llmProxy/index.ts'
);
const { saveModels } = await import('../server/services/llm/modelsConfig/index.ts');
const report = console.log;
console.log = () => {};

const model = spawn(process.execPath, [join(import.meta.dirname, 'timedModel.ts')], {
  stdio: ['ignore', 'pipe', 'inherit'],
});
const [address] = await once(model.stdout, 'data');
const baseUrl = String(address).trim();

/** What the road adds: to a request (there, and back to the first token), and to each further token. */
interface Added {
  request: number[];
  token: number[];
  /** Tokens that came together with the one before. */
  glued: number;
}

interface Question {
  tokens: number;
  /** Milliseconds between two tokens. */
  pause: number;
  /** What a long conversation weighs. */
  content: string;
}

type Ask = (question: Question, onToken: (text: string) => void) => Promise<void>;

const throughClient =
  (call: LlmCall): Ask =>
  async (question, onToken) => {
    const messages = [{ role: 'user' as const, ...question }];
    for await (const chunk of streamChat({ ...call, messages })) {
      if (chunk.type === 'content') onToken(chunk.text);
    }
  };

/** The bare HTTP client of Node, which only picks the times out of the bytes. */
const bare: Ask = async (question, onToken) => {
  const req = request(`${baseUrl}/chat/completions`, { method: 'POST' });
  req.end(JSON.stringify({ messages: [question] }));
  const [res] = await once(req, 'response');
  for await (const bytes of res) {
    for (const [, text] of String(bytes).matchAll(/"content":"([^"]+)"/g)) onToken(text!);
  }
};

async function measure(ask: Ask, question: Question, times: number): Promise<Added> {
  const added: Added = { request: [], token: [], glued: 0 };
  for (let i = 0; i < times; i++) {
    const asked = now();
    let last = 0;
    await ask(question, text => {
      const arrived = now();
      const [received = 0, sent = 0] = text.split(' ').map(Number);
      if (last === 0) added.request.push(received - asked + arrived - sent);
      else {
        added.token.push(arrived - sent);
        if (arrived - last < question.pause / 4) added.glued++;
      }
      last = arrived;
    });
  }
  return added;
}

const at = (share: number, values: number[]) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]!.toFixed(2);

const entry = { id: 'm', name: 'm', provider: 'openai', model: 'm', baseUrl, apiKey: 'key' };
saveModels({ llms: [entry] });
const lease = await ensureProxy();
const roads: [string, Ask][] = [
  ['bare HTTP client', bare],
  ['directly', throughClient(viaDirect(entry))],
  ['through the gateway', throughClient(viaProxy(entry, lease))],
];
for (const [size, content] of [
  ['short', 'Hi'],
  ['200 KB', 'Long text. '.repeat(18_000)],
] as const) {
  for (const [, ask] of roads) await measure(ask, { tokens: 1, pause: 0, content }, 50);
  for (const [name, ask] of roads) {
    const { request } = await measure(ask, { tokens: 1, pause: 0, content }, 200);
    report(
      `added to a request (${size}), ${name}: median ${at(0.5, request)} ms, 95% within ${at(0.95, request)} ms`,
    );
  }
}
for (const [name, ask] of roads) {
  const { token, glued } = await measure(ask, { tokens: 250, pause: 8, content: 'Hi' }, 2);
  report(
    `added to a token, ${name}: median ${at(0.5, token)} ms, 99% within ${at(0.99, token)} ms, ${glued} of ${token.length} glued`,
  );
}
releaseProxy(lease);

/** Milliseconds from the start of a program to its first answer. */
async function startTime(program: string, args: string[], port: number): Promise<number> {
  const started = now();
  const child = spawn(program, args, {
    stdio: 'ignore',
    env: { ...process.env, VANTREL_NODE: process.execPath },
  });
  while (!(await answers(port))) await sleep(1);
  const time = now() - started;
  child.kill();
  await once(child, 'exit');
  return time;
}

const answers = (port: number) =>
  new Promise<boolean>(resolve => {
    get({ port, host: '127.0.0.1', path: '/health/liveliness', agent: false }, res => {
      res.resume();
      resolve(true);
    }).on('error', () => resolve(false));
  });

const PORT = 18_999;
const bareServer = `require('node:http').createServer((_, res) => res.end()).listen(${PORT}, '127.0.0.1')`;
const configFile = join(dataDir, 'litellm-proxy', 'config.yaml');
const programs: [string, string, string[]][] = [
  ['a bare Node server', process.execPath, ['--eval', bareServer]],
  ['the gateway', builtGateway(), ['--config', configFile, '--port', String(PORT)]],
];
for (const [name, program, args] of programs) {
  const times: number[] = [];
  for (let i = 0; i < 15; i++) times.push(await startTime(program, args, PORT));
  report(`start to first answer, ${name}: median ${at(0.5, times)} ms, best ${at(0, times)} ms`);
}

function builtGateway(): string {
  const folder = join(import.meta.dirname, '..', 'litellm-dist');
  return join(folder, readdirSync(folder)[0]!, 'vantrel-litellm', 'vantrel-litellm');
}

model.kill();
rmSync(dataDir, { recursive: true });
process.exit();
