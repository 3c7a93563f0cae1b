// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { PATIENCE } from '../../../../testing/patience.ts';
import { sseBus } from '../../../shared/live/liveEvents.ts';
import { chat } from './chat.ts';
import type { HostedPage } from './page.ts';

// Holds back the reply to the chat request and feeds the progress events first, so that `chat`
// must keep them by task and hand over its own once the id arrives.
test('a page hears what an agent says before it is known which task is its own', async () => {
  const news = ['other', 'own'].map(taskId => ({ taskId, type: 'delta', data: { text: `Of ${taskId}` } }));
  const stream = news.map(event => `event: agent_progress\ndata: ${JSON.stringify(event)}\n\n`).join('');
  // The first connection delivers both events and then ends; each later one stays pending, so
  // nothing arrives twice.
  const connect = vi.fn(() => new Promise(() => {})).mockResolvedValueOnce(new Response(stream));
  vi.stubGlobal('fetch', connect);
  const accepted = Promise.withResolvers<{ taskId: string }>();
  const ended = Promise.withResolvers<{ status: string; response: string }>();
  const api = { chat: () => accepted.promise, chatState: () => ended.promise };
  const hearChunk = vi.fn();
  const page = { api, gone: new AbortController().signal } as unknown as HostedPage;
  const answer = chat(page, { agentId: 'a', message: 'Hi' }, hearChunk);

  const hear = vi.fn();
  const stop = sseBus.follow({ agent_progress: hear });
  void sseBus.start();
  // Both events have to be through before the id resolves, or the early case isn't tested.
  await vi.waitFor(() => expect(hear).toHaveBeenCalledTimes(2), PATIENCE);
  accepted.resolve({ taskId: 'own' });
  await vi.waitFor(() => expect(hearChunk.mock.calls).toEqual([['Of own']]), PATIENCE);
  // The stream holds no `complete` event, so the answer can come only from `chatState`.
  ended.resolve({ status: 'complete', response: 'All' });
  expect(await answer).toBe('All');
  stop();
  sseBus.stop();
});
