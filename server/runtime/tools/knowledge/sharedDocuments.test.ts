/*
 * Checks, with a real backend and a scripted model, that an agent's rewriting of a document keeps
 * what the user has changed in it meanwhile. The user's edits go through the HTTP API and the
 * agent's through its `kb_` tools, in turns, so that each write meets a text newer than the one
 * the agent knows.
 */
import { expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../../testing/backend.ts';
import { say, withModel } from '../../../../testing/chat.ts';
import { type ModelStep, startModelServer } from '../../../../testing/modelServer.ts';

/**
 * One model step that calls a single document tool; several can be joined into one message.
 */
const kb = (name: string, args: object): ModelStep[] => [
  { toolCall: { name: `kb_${name}`, arguments: args } },
];

test('a price that the user fills in outlives what an agent makes of the document, also after a restart', async () => {
  await using model = await startModelServer();
  const setUp = withModel(model);
  /** Says something to the agent; answers what its tools have told it. */
  async function ask(backend: TestBackend, ...calls: ModelStep[][]): Promise<string[]> {
    // Opened before the message is sent, so that the end of the task can't be missed.
    const events = await backend.events();
    model.answer(...calls, 'Done.');
    const { taskId } = await say(backend, 'agent-001', 'Write the offer');
    const { data } = await events.next(
      'agent_progress',
      ({ taskId: of, type }) => of === taskId && type === 'complete',
    );
    return data.steps.map((step: any) => step.result);
  }

  await using backend = await startBackend(setUp);
  const [made] = await ask(backend, kb('write', { title: 'Offer', content: 'Price:  EUR' }));
  const doc_id = /id: ([\w-]+)/.exec(made!)![1]!;
  const text = async (from: TestBackend) => (await from.json(`/api/docs/${doc_id}`)).content;
  const fillIn = (content: string) =>
    backend.json(`/api/docs/${doc_id}`, { method: 'PATCH', body: { content } });
  await fillIn('# Offer\n\nPrice: 50 EUR');
  // The agent still writes the empty price it knew. As it hasn't changed that line, the user's 50
  // stays and only the new terms are added.
  await ask(backend, kb('write', { doc_id, content: '# Offer\n\nPrice:  EUR\n\nPay in 30 days' }));
  expect(await text(backend)).toBe('# Offer\n\nPrice: 50 EUR\n\nPay in 30 days');

  const terms = Array.from({ length: 300 }, (_, line) => `Term ${line}`).join('\n');
  await fillIn(`# Offer\n\nPrice: 50 EUR\n\n${terms}`);
  await ask(backend, kb('read', { doc_id }));
  await fillIn(`# Offer\n\nPrice: 60 EUR\n\n${terms}`);
  const short = { doc_id, content: '# Offer\n\nPrice: 50 EUR\n\nPay in 30 days' };
  // Read and write stand in one message, so the agent wrote its text before it could see the 60.
  // The write must count against the 50 it had read earlier, and the 60 survives.
  await ask(backend, [...kb('read', { doc_id }), ...kb('write', short)]);
  expect(await text(backend)).toBe('# Offer\n\nPrice: 60 EUR\n\nPay in 30 days');
  await fillIn('# Offer\n\nPrice: 50 EUR\n\nPay in 30 days');

  await backend.stop('SIGKILL');
  await using again = await startBackend({ ...setUp, dataDir: backend.dataDir });
  const anew = kb('write', { doc_id, content: 'Price: 50 EUR, paid' });
  // After the restart the first write is answered with the current text instead of being carried
  // out. The second knows that text and may replace it.
  const [told, done] = await ask(again, anew, anew);
  expect(told).toMatch(/\n# Offer\n\nPrice: 50 EUR\n\nPay in 30 days$/);
  expect(done).toContain('文档已更新');
  expect(await text(again)).toBe('Price: 50 EUR, paid');
});
