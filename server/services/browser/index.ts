/*
 * Gathers what the rest of the server uses of the browser services, and ends browsers whose chat
 * is gone. endDeletedBrowsers listens to the live events of the server, and for a deleted agent or
 * crew ends the session first and then drops the permissions kept for that chat.
 */
import { addListener } from '../../events/sse.ts';
import type { LiveEvents } from '../../shared/records/liveEvents.ts';
import { canHaveBrowser } from '../../shared/rules/browser.ts';
import { browserPermissions } from '../../storage/settings/index.ts';
import { end } from './page.ts';

export { refuseSecrets } from './checks/uploads.ts';
export { confirm } from './confirmation.ts';
export { operation, respond } from './dispatch.ts';
export { inLanguage } from './inLanguage.ts';
export { takeNavigation } from './open.ts';
export { end, hostDisconnected, invalidate, markReady, setTakeover } from './page.ts';
export { open, request } from './requests.ts';
export { assertChatId, assertToolScope } from './scope.ts';

/** The browser of a chat goes with its agent or crew. Answers what ends this. */
export function endDeletedBrowsers(): () => void {
  const forget = (...chatIds: string[]) => {
    for (const chatId of chatIds.filter(canHaveBrowser)) {
      end(chatId);
      browserPermissions.forget(chatId);
    }
  };
  return addListener((event, data) => {
    if (event === 'agent_deleted') {
      const { pureId } = data as LiveEvents['agent_deleted'];
      // An agent can have a chat under either form of its id, so both are ended.
      forget(`p2p-${pureId}`, `p2p-CrewAI:${pureId}`);
    }
    // Crews report other changes by the same event; only a deletion counts.
    const crew = event === 'crew_updated' && (data as LiveEvents['crew_updated']);
    if (crew && crew.action === 'deleted') forget(`crew-${crew.crewId}`);
  });
}
