import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { type ModelProtocol, openAi, openAiCall, openAiUsage } from './modelProtocols.ts';

/** One step of a scripted answer. */
export type ModelStep =
  | { text: string }
  | { reasoning: string }
  | { toolCall: { name: string; arguments: object | string; id?: string } }
  /** A pause in milliseconds. */
  | { wait: number }
  /** A pause until the test says so, by settling the promise. */
  | { until: Promise<unknown> }
  /** Any further members of a chunk, sent as they are. */
  | { chunk: object }
  /** Why the answer ends, where that isn't because it is finished; OpenAI's protocol alone. */
  | { finish: 'length' | 'content_filter' }
  /** Ends the connection in the middle of the answer. */
  | { cut: true };

/** What the model answers to one request: streamed steps, or a plain HTTP answer such as an error. */
export type ModelAnswer =
  string | ModelStep[] | { status: number; body: string | object; headers?: Record<string, string> };

export interface ModelRequest {
  path: string;
  headers: IncomingMessage['headers'];
  body: any;
  /** Resolves when the caller has closed the connection. */
  closed: Promise<void>;
}

/** What was said in a message of a request, without what the model reads beside it. */
export const wordsOf = ({ content }: { content: string }): string =>
  typeof content === 'string' ? content.replace(BESIDE, '') : content;

/** The time, and a record of the chat. */
const BESIDE = /^\[Current Time\]\n(?:.+\n){3}\n(?:\[Chat record.+\n(?:.+\n)+\n)?/;

export interface ModelServer {
  /** The address to enter as the model's base URL. */
  baseUrl: string;
  requests: ModelRequest[];
  /** Queues answers for the next requests; a function sees the request and may answer by its content. */
  answer: (...answers: (ModelAnswer | ((request: ModelRequest) => ModelAnswer))[]) => void;
  /** What is answered when nothing is queued. */
  answerAlways: (answer: ModelAnswer | ((request: ModelRequest) => ModelAnswer)) => void;
  close: () => Promise<void>;
  [Symbol.asyncDispose]: () => Promise<void>;
}

/** A scripted model; it speaks the OpenAI chat-completions protocol unless another is given. */
export async function startModelServer(protocol: () => ModelProtocol = openAi): Promise<ModelServer> {
  type Script = Parameters<ModelServer['answerAlways']>[0];
  const queue: Script[] = [];
  let fallback: Script = 'Hello.';
  const requests: ModelRequest[] = [];

  const server = createServer(async (req, res) => {
    const text = Buffer.concat(await Array.fromAsync(req)).toString();
    const request: ModelRequest = {
      path: req.url ?? '',
      headers: req.headers,
      body: text ? JSON.parse(text) : null,
      closed: once(res, 'close').then(() => {}),
    };
    requests.push(request);
    const script = queue.shift() ?? fallback;
    const answer = typeof script === 'function' ? script(request) : script;
    await send(answer, request, res, protocol()).catch(() => res.destroy());
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');

  const close = async () => {
    server.closeAllConnections();
    await new Promise(resolve => server.close(resolve));
  };
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    answer: (...answers) => void queue.push(...answers),
    answerAlways: answer => {
      fallback = answer;
    },
    close,
    [Symbol.asyncDispose]: close,
  };
}

async function send(
  answer: ModelAnswer,
  request: ModelRequest,
  res: ServerResponse,
  protocol: ModelProtocol,
): Promise<void> {
  if (typeof answer === 'object' && 'status' in answer) {
    const isText = typeof answer.body === 'string';
    res.writeHead(answer.status, {
      'Content-Type': isText ? 'text/html' : 'application/json',
      ...answer.headers,
    });
    res.end(isText ? answer.body : JSON.stringify(answer.body));
    return;
  }
  const steps: ModelStep[] = typeof answer === 'string' ? [{ text: answer }] : answer;
  // One protocol says it in the body, another by the path.
  if (request.body?.stream || request.path.includes(':stream')) await stream(steps, request, res, protocol);
  else res.setHeader('Content-Type', 'application/json').end(JSON.stringify(completion(steps, request)));
}

async function stream(
  steps: ModelStep[],
  request: ModelRequest,
  res: ServerResponse,
  protocol: ModelProtocol,
): Promise<void> {
  res.writeHead(200, { 'Content-Type': 'text/event-stream' });
  const write = (events: (object | string)[]) => {
    for (const event of events) {
      res.write(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`);
    }
  };
  write(protocol.begin(request));
  for (const step of steps) {
    if ('wait' in step) await sleep(step.wait);
    if ('until' in step) await step.until;
    if ('cut' in step) res.destroy();
    if (res.destroyed) return;
    write(protocol.step(step));
  }
  write(protocol.end(steps, request));
  res.end();
}

function completion(steps: ModelStep[], request: ModelRequest): object {
  const calls = steps.filter(step => 'toolCall' in step).map(openAiCall);
  const content = steps.map(step => ('text' in step ? step.text : '')).join('');
  return {
    id: 'chatcmpl-test',
    object: 'chat.completion',
    created: 1,
    model: request.body?.model,
    choices: [
      {
        index: 0,
        message: { role: 'assistant', content, ...(calls.length > 0 && { tool_calls: calls }) },
        finish_reason: calls.length > 0 ? 'tool_calls' : 'stop',
      },
    ],
    usage: openAiUsage(steps),
  };
}
