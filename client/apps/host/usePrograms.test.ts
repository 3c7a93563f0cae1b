// @vitest-environment jsdom
import { mount } from '@vue/test-utils';
import { expect, test, vi } from 'vitest';
import { PATIENCE } from '../../../testing/patience.ts';
import { sseBus } from '../../shared/live/liveEvents.ts';
import { usePrograms } from './usePrograms.ts';

// Columns: what the event tells, what the start answers, and what must be shown. In the order of a
// start, error comes after running and replaces it, while starting comes before running and is
// dropped.
test.each([
  ['they have ended', 'error', 'running', 'error'],
  ['they start', 'starting', 'running', 'running'],
])(
  'news that %s and the answer to their start may overtake each other',
  async (_what, told, answered, shown) => {
    const news = { appId: 'desk', runId: 'first', status: told };
    const isLate = Promise.withResolvers<void>();
    // The event stream opens but stays silent until isLate resolves, so the answer to the start is
    // in place first.
    vi.stubGlobal('fetch', async (path: string) => {
      if (path !== '/api/events') return Response.json({ runtime: { runId: 'first', status: answered } });
      await isLate.promise;
      return new Response(`event: app_runtime_updated\ndata: ${JSON.stringify(news)}\n\n`);
    });
    let programs!: ReturnType<typeof usePrograms>;
    const setup = () => {
      programs = usePrograms('desk');
    };
    const page = mount({ template: '<p />', setup });
    const hear = vi.fn();
    const stop = sseBus.follow({ app_runtime_updated: hear });
    void sseBus.start();
    await vi.waitFor(() => expect(programs.state.value?.status).toBe(answered), PATIENCE);
    isLate.resolve();
    // In the second case the state never changes, so only this second listener proves that the
    // event has arrived.
    await vi.waitFor(() => expect(hear).toHaveBeenCalled(), PATIENCE);
    expect(programs.state.value?.status).toBe(shown);
    // Asking again answers running for the same run, which must not cover an error already shown.
    await programs.ensure();
    expect(programs.state.value?.status).toBe(shown);
    stop();
    sseBus.stop();
    page.unmount();
  },
);
