import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend, waitUntil } from '../../../testing/backend.ts';
import { say, withModel } from '../../../testing/chat.ts';
import { writeEmbeddingModels } from '../../../testing/embeddingModels.ts';
import { type ModelRequest, type ModelServer, startModelServer } from '../../../testing/modelServer.ts';

/**
 * The backend gets this path at its start, while the folder is still empty; filling it later needs
 * no restart.
 */
const models = mkdtempSync(join(tmpdir(), 'models-'));
let model: ModelServer;
let backend: TestBackend;

beforeAll(async () => {
  model = await startModelServer();
  backend = await startBackend(withModel(model, { agents: [], env: { VANTREL_MODELS_DIR: models } }));
});
// Either may be unset when the start failed, hence the optional calls. The backend ends before the
// model server it talks to.
afterAll(async () => {
  await backend?.[Symbol.asyncDispose]();
  await model?.close();
  rmSync(models, { recursive: true });
});

const createAgent = async (fields = {}): Promise<string> =>
  (await backend.json('/api/crewai/agents', { body: { name: 'A', role: 'r', goal: 'g', ...fields } })).agent
    .id;

/**
 * Opens a connection of its own for each call and only reads, so it can be polled while the
 * backend writes; a locked database is waited for up to three seconds.
 */
function memories(): string[] {
  const db = new DatabaseSync(join(backend.dataDir, 'vectors.db'), { readOnly: true, timeout: 3000 });
  const rows = db.prepare('SELECT agent_id, content, scope FROM memories ORDER BY rowid').all();
  db.close();
  return rows.map(row => Object.values(row).join(' | '));
}

/** Whether the agent is told of its memory, and can use it. */
const offersMemory = ({ body }: ModelRequest) => [
  body.messages[0].content.includes('[Memory]'),
  body.tools.some((tool: any) => tool.function.name === 'search_memory'),
];

test('an agent remembers its turns, and its successor knows nothing of them', async () => {
  const events = await backend.events();
  // Waits for the end of the reply, not for the memory of it, which is why the steps below poll
  // for the rows.
  const turn = async (agentId: string, text: string) => {
    const { taskId } = await say(backend, agentId, text);
    await events.next('agent_progress', event => event.taskId === taskId && event.type === 'complete');
  };

  const first = await createAgent();
  await turn(first, 'My cat is called Momo.');
  await waitUntil(() => backend.output().includes('[Memory] 写入'));
  const content = '用户: My cat is called Momo.\n助手: Hello.';
  expect(memories()).toEqual([`${first} | ${content} | /agent/${first}/chat`]);
  expect(offersMemory(model.requests.at(-1)!)).toEqual([true, true]);
  await turn(first, 'My dog is called Bello.');
  await waitUntil(() => memories().length === 2);
  // The model calls the tool first, so the last message of its next request is the tool's result.
  model.answer([{ toolCall: { name: 'search_memory', arguments: { query: 'a cat named Momo' } } }]);
  await turn(first, 'What is my cat called?');
  // Without weights, by their words: one is enough.
  expect(model.requests.at(-1)!.body.messages.at(-1).content).toBe(`1. ${content}`);
  await waitUntil(() => memories().length === 3);

  writeEmbeddingModels(models);
  await turn(first, 'Remember the harbour of Rotterdam.');
  await waitUntil(() => memories().length === 4);
  expect(offersMemory(model.requests.at(-1)!)).toEqual([true, true]);
  const search = [{ toolCall: { name: 'search_memory', arguments: { query: 'harbour' } } }];
  model.answer(search);
  await turn(first, 'What did I ask you to remember?');
  // The other one is found too once it has got its vector, ten seconds after the start.
  expect(model.requests.at(-1)!.body.messages.at(-1).content).toMatch(
    /^1\. 用户: Remember the harbour of Rotterdam\.\n助手: Hello\./,
  );

  // The memories go through a listener to the deletion, which the request does not wait for.
  await backend.request(`/api/crewai/agents/${first}`, { method: 'DELETE' });
  await waitUntil(() => memories().length === 0);
  const second = await createAgent();
  model.answer(search);
  await turn(second, 'What do you remember?');
  expect(model.requests.at(-1)!.body.messages.at(-1).content).toBe('No relevant memories found.');

  const forgetful = await createAgent({ memory: false });
  await turn(forgetful, 'Hi');
  expect(offersMemory(model.requests.at(-1)!)).toEqual([false, false]);
  // The row left is the second agent's turn; the agent without memory added none.
  await waitUntil(() => memories().length === 1);
  expect(memories()[0]).toContain('What do you remember?');
});
