/*
 * Lets a chat run into a model server that refuses requests above a certain size, then enters that
 * size as the model's context length and expects the same chat to be answered. Until then the
 * backend has no figure from the test, so the chat must end in an error that names the setting.
 */
import { expect, test } from 'vitest';
import { startBackend } from '../../../testing/backend.ts';
import { answerReview, say, withModel } from '../../../testing/chat.ts';
import { type ModelAnswer, startModelServer } from '../../../testing/modelServer.ts';

const REFUSAL: ModelAnswer = {
  status: 500,
  body: { error: { message: 'the request exceeds the available context size', type: 'server_error' } },
};

test.each([
  ['the first message', 8000],
  ['a chat that has grown', 24_000],
])('%s that a server has no room for is answered once the user has entered its window', async (_, window) => {
  await using model = await startModelServer();
  // A token holds four characters and more.
  const isTooLong = ({ messages, tools }: any) => JSON.stringify([messages, tools]).length / 4 > window;
  // 31 characters 200 times are 6200, or 1550 tokens at four characters each, so 20 answers in the
  // history come to 31,000 and exceed even the larger window.
  const answer = 'One sentence of a long answer. '.repeat(200);
  model.answerAlways(request => (isTooLong(request.body) ? REFUSAL : (answerReview(request) ?? answer)));
  await using backend = await startBackend(withModel(model));
  const events = await backend.events();
  const ask = async (text: string) => {
    const { taskId } = await say(backend, 'agent-001', text);
    // Events of other tasks and progress in between are passed over.
    const isEnd = (data: any) => data.taskId === taskId && ['complete', 'error'].includes(data.type);
    return events.next('agent_progress', isEnd);
  };

  let end = await ask('Hello');
  for (let n = 0; n < 20 && end.type === 'complete'; n++) end = await ask('Go on');
  expect(end).toMatchObject({
    type: 'error',
    data: { message: expect.stringContaining('"Context Window" in the model\'s "Advanced Options"') },
  });

  const { llms } = await backend.json('/api/crewai/config');
  await backend.json('/api/crewai/config', {
    body: { llms: [{ ...llms[0], contextLength: window }], activeLlmId: llms[0].id },
  });
  expect(await ask('And now?')).toMatchObject({ type: 'complete' });
});
