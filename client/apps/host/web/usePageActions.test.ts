// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createApp, h } from 'vue';
import type { AppRecord } from '../../../../server/shared/records/apps.ts';
import { api } from '../../../shared/api/index.ts';
import { sseBus } from '../../../shared/live/liveEvents.ts';
import type { AppPage } from './appPage.ts';
import { usePageActions } from './usePageActions.ts';

test('an agent hears at once that the user has closed the page at which it works', async () => {
  const follow = vi.spyOn(sseBus, 'follow');
  const answer = vi.spyOn(api, 'appBrowserRespond').mockResolvedValue({} as never);
  // Holds the act between its start and the check that follows the probe, so that the page can
  // close in that gap.
  const probe = Promise.withResolvers<unknown>();
  const page = { run: () => probe.promise } as unknown as AppPage;
  const screen = createApp({
    setup() {
      usePageActions({
        app: () => ({ id: 'shop' }) as AppRecord,
        page: () => page,
        isTakenOver: () => false,
        isSeen: () => true,
        lookAround: work => work(),
      });
      return () => h('div');
    },
  });
  screen.mount(document.createElement('div'));
  // The composable subscribes during setup, so the last call to follow holds its handlers.
  const [handlers] = follow.mock.lastCall!;
  const payload = { kind: 'act', action: { action: 'click', index: 1 } };
  // Not awaited, because the handler cannot finish before the probe resolves.
  void handlers.vnxapp_browser_request!({ appId: 'shop', reqId: 'r', payload, record: false });
  screen.unmount();
  // The element is found and not sensitive, so no question is asked; the act stops only because
  // unmounting has emptied the set of running requests.
  probe.resolve({ found: true, sensitive: false });
  await vi.waitFor(() =>
    expect(answer).toHaveBeenCalledWith(
      'shop',
      expect.objectContaining({ reqId: 'r', errorCode: 'ABORTED' }),
    ),
  );
});
