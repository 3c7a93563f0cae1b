/*
 * Lets a model send one letter and then pause for ten seconds, and expects testLLM to give up
 * after one second with that letter as the response.
 */
import { expect, test } from 'vitest';
import { startModelServer } from '../../../testing/modelServer.ts';

test('ends the test of a model that never finishes its answer', async () => {
  await using model = await startModelServer();
  model.answer([{ text: 'O' }, { wait: 10_000 }]);
  // In place of a gateway of its own.
  process.env.LITELLM_PROXY_URL = model.baseUrl.replace('/v1', '');
  // Loaded only now, so that code which reads the variable while loading finds it set.
  const { saveModels } = await import('../../storage/models/index.ts');
  const { testLLM } = await import('./testModel.ts');
  saveModels({ llms: [{ id: 'a', name: 'A', model: 'openai/a' }] });

  expect(await testLLM({}, 1000)).toEqual({
    success: false,
    response: 'O',
    error: 'Request timed out: the model did not finish its answer within 1 s',
    lastTestFailed: true,
  });
  await model.requests[0]!.closed;
});
