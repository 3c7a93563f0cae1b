import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { answerReview, say, withModel } from '../../../testing/chat.ts';
import { type ModelAnswer, type ModelRequest, startModelServer } from '../../../testing/modelServer.ts';

const isSummary = ({ body }: ModelRequest) => body.messages[0].content.startsWith('你是上下文压缩器');
const isReview = (request: ModelRequest) => answerReview(request) !== null;

/** Some 12,000 tokens: a few such answers call for a summary, however many tools there are. */
const longText = 'lorem ipsum '.repeat(1300);

test('a chat that has outgrown the window knows its first message, whatever a crash interrupted', async () => {
  await using model = await startModelServer();
  let work = (_: ModelRequest): ModelAnswer => longText;
  const answer = (request: ModelRequest) =>
    isSummary(request) ? 'A summary.' : (answerReview(request) ?? work(request));
  model.answerAlways(answer);

  const options = withModel(model, { contextLength: 100_000 });
  let backend = await startBackend(options);
  const { dataDir } = backend;
  const ask = async (content: string): Promise<string> => {
    const events = await backend.events();
    const { taskId } = await say(backend, 'agent-001', content);
    const isEnd = (type: string) => ['complete', 'error', 'cancelled'].includes(type);
    const { data } = await events.next('agent_progress', one => one.taskId === taskId && isEnd(one.type));
    return data.response;
  };
  /** Chats until the model gets such a request, and ends the backend before it is answered. */
  const crashDuring = async (isMeant: typeof isSummary) => {
    const asked = new Promise<true>(resolve =>
      model.answerAlways(request => {
        if (!isMeant(request)) return answer(request);
        resolve(true);
        return [{ wait: 60_000 }];
      }),
    );
    while ((await Promise.race([asked, ask('Go on.')])) !== true);
    await backend.stop('SIGKILL');
    model.answerAlways(answer);
    backend = await startBackend({ ...options, dataDir, prepare: undefined });
  };

  try {
    await ask('The password of the vault is swordfish.');
    await crashDuring(isSummary);
    await crashDuring(isReview);
    work = ({ body: { messages } }) => {
      const last = messages.at(-1);
      if (last.role === 'tool') return `You said: ${JSON.parse(last.content).items.at(-1).snippet}`;
      expect(JSON.stringify(messages)).not.toContain('swordfish');
      return [{ toolCall: { name: 'search_conversation', arguments: { query: 'password of the vault' } } }];
    };
    expect(await ask('What did I tell you first?')).toBe('You said: The password of the vault is swordfish.');
  } finally {
    await backend.stop('SIGKILL');
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 });
  }
});
