/*
 * Runs askText against a local scripted model server that takes the place of the gateway, with
 * model entries and an agent file written to the data directory. Answers are scripted before each
 * question, and what was sent is then read back from the server's list of requests. The modules
 * are imported inside the test, because the server's address must be in the environment before
 * they load.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startModelServer } from '../../../testing/modelServer.ts';

test('asks the model of an agent, waits out a fault, and tells a refusal with its status and code', async () => {
  await using model = await startModelServer();
  // In place of a gateway of its own.
  process.env.LITELLM_PROXY_URL = model.baseUrl.replace('/v1', '');
  const { DATA_DIR } = await import('../../config.ts');
  const { saveModels } = await import('../../storage/models/modelsFile.ts');
  const { askText } = await import('./index.ts');
  saveModels({
    llms: ['active', 'own'].map(id => ({ id, name: id, model: `openai/${id}` })),
    activeLlmId: 'active',
  });
  // The agent names the model that isn't active, so the request shows which of the two was chosen.
  mkdirSync(join(DATA_DIR, 'agents'), { recursive: true });
  writeFileSync(join(DATA_DIR, 'agents', 'agent-007.md'), '---\nid: agent-007\nllmId: own\n---\n');

  // The 503 uses up the first answer and the retry gets the second. Of that one only the text
  // counts, without the reasoning and trimmed.
  model.answer({ status: 503, body: 'busy' }, [{ reasoning: 'Hm.' }, { text: ' Paris. ' }]);
  expect(await askText('Capital of France?', { agentId: 'agent-007', system: 'Be brief.' })).toBe('Paris.');
  expect(model.requests.at(-1)!.body).toMatchObject({
    model: 'own',
    messages: [
      { role: 'system', content: 'Be brief.' },
      { role: 'user', content: 'Capital of France?' },
    ],
  });

  // Only one answer is scripted, as a refused key is to be told at once. Without an agent the
  // active model is asked.
  model.answer({ status: 401, body: { error: { message: 'Wrong key', code: 'invalid_api_key' } } });
  await expect(askText('And of Spain?')).rejects.toMatchObject({ status: 401, code: 'invalid_api_key' });
  expect(model.requests.at(-1)!.body.model).toBe('active');
});
