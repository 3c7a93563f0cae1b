import { addListener } from '../../events/sse.ts';
import type { LiveEvents } from '../../shared/records/liveEvents.ts';
import { endChatsOf } from './bridge/index.ts';
import { forgetPrograms } from './programs/index.ts';

/** Ends what belongs to an app that is deleted, also as a job on the board. */
export function endDeletedApps(): () => void {
  return addListener((event, data) => {
    if (event !== 'app_deleted') return;
    const { appId } = data as LiveEvents['app_deleted'];
    forgetPrograms(appId);
    endChatsOf(appId);
  });
}
