import { runTransaction } from '../../../models/db.ts';
import { dropChannelState } from '../../../models/officialChannel.ts';
import { dropOpenUsage, recoverUsage } from '../../../models/officialUsage.ts';
import { readChannelFile } from '../../../storage/models/index.ts';
import { closeOfficialModels, syncOfficialModels } from './modelEntries.ts';
import { currentSnapshot, storeKeys } from './store.ts';

/** After a start: takes up the books where the last backend left them. */
export function recoverInterruptedAttempts(): void {
  recoverUsage();
  syncOfficialModels(currentSnapshot(), readChannelFile().keys);
}

/** Another member takes the workbench over: neither their calls nor their keys are those of the one before. */
export function forgetChannel(): void {
  runTransaction(() => {
    dropOpenUsage();
    dropChannelState();
    storeKeys([], {});
    closeOfficialModels();
  });
}
