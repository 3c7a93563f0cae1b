import { randomUUID } from 'node:crypto';
import { copyFileSync, existsSync, mkdtempSync } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { DATA_DIR } from '../../../../config.ts';
import { t } from '../../../../i18n/index.ts';
import { endAppImport, isAppImportStored, storeAppImport } from '../../../../models/appImports.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { rename, renameSync } from '../../../../shared/rename.ts';
import { readJsonFile, writeJsonFile } from '../../../../storage/jsonFile.ts';
import { removePath } from '../../../../storage/removePath.ts';
import { slowDisk } from '../../disk/index.ts';

const PREFIX = '.vnxapp-import-';

/** A file or folder that an import changes. */
interface Entry {
  /** Below the data directory, which may be moved. */
  target: string;
  existed: boolean;
  /** Where it has moved to for good, also below the data directory. */
  setAsideAs?: string;
}

interface Journal {
  id: string;
  entries: Entry[];
  /** The old state could not be brought back: what is left of it stays here for the user. */
  isStranded?: boolean;
}

type Fill = (staging: string) => Promise<unknown> | unknown;
export type ImportRecovery = ReturnType<typeof _createImportRecovery>;

/**
 * Keeps what an import replaces, so that a failure leaves everything as it was; after a sudden end, the next start sees to
 * that. Each target is written down before it changes, and its backup is there before its new content.
 */
export const _createImportRecovery = () => {
  const root = mkdtempSync(join(DATA_DIR, PREFIX));
  return openRecovery(root, { id: randomUUID(), entries: [] });
};

function openRecovery(root: string, journal: Journal) {
  const { entries } = journal;
  const save = () => writeJsonFile(join(root, 'journal.json'), journal);
  const backupOf = (entry: Entry) =>
    entry.setAsideAs ? join(DATA_DIR, entry.setAsideAs) : join(root, String(entries.indexOf(entry)));
  const pathOf = ({ target }: Entry) => join(DATA_DIR, target);
  /** Null for a target whose state before the import is known already. */
  const note = (path: string, place?: string): Entry | null => {
    const target = relative(DATA_DIR, path);
    if (entries.some(entry => entry.target === target)) return null;
    const entry = {
      target,
      existed: existsSync(path),
      ...(place && { setAsideAs: relative(DATA_DIR, place) }),
    };
    entries.push(entry);
    save();
    return entry;
  };
  let count = 0;

  return {
    root,
    /** For a file or folder that the caller then changes himself. */
    async captureWrite(path: string): Promise<void> {
      const entry = note(path);
      if (!entry?.existed) return;
      await slowDisk.copy(path, `${backupOf(entry)}.part`);
      await rename(`${backupOf(entry)}.part`, backupOf(entry));
    },
    /** The same for a file that others may change as soon as the caller waits. */
    captureNow(file: string): void {
      const entry = note(file);
      if (!entry?.existed) return;
      copyFileSync(file, `${backupOf(entry)}.part`);
      renameSync(`${backupOf(entry)}.part`, backupOf(entry));
    },
    /** Leaves it to the user in another place; a failure brings it back. */
    async setAside(path: string, place: string): Promise<void> {
      if (note(path, place)?.existed) await move(path, place);
    },
    /** Puts in the place of the target what `fill` leaves where it is told; `merge` keeps what it doesn't replace. */
    async replace(path: string, fill: Fill, { merge = false } = {}): Promise<void> {
      count += 1;
      const staging = join(root, `new-${count}`);
      if (merge && existsSync(path)) await slowDisk.copy(path, staging);
      await fill(staging);
      const entry = note(path);
      if (entry?.existed) await move(path, backupOf(entry));
      else await removePath(path);
      if (existsSync(staging)) await move(staging, path);
    },
    /** Call it in the transaction that stores what belongs to the files: from then on there is no way back. */
    store: () => storeAppImport(journal.id),
    async rollback(): Promise<void> {
      const failures: unknown[] = [];
      for (const entry of entries.toReversed()) {
        const backup = backupOf(entry);
        // Without a backup, nothing has happened to it yet.
        if (entry.existed && !existsSync(backup)) continue;
        try {
          await removePath(pathOf(entry));
          if (entry.existed) await move(backup, pathOf(entry));
        } catch (error) {
          failures.push(error);
        }
      }
      if (failures.length === 0) return;
      journal.isStranded = true;
      save();
      const reasons = failures.map(messageOf).join('；');
      throw new Refusal(400, t('appPackage.recoveryFailed', { reasons, folder: root }), {
        code: 'APP_IMPORT_RECOVERY_FAILED',
        details: { retrySafe: false, recoveryDir: root },
        cause: new AggregateError(failures),
      });
    },
    async cleanup(): Promise<void> {
      await removePath(root);
      endAppImport(journal.id);
    },
  };
}

/** Undoes the imports in whose middle the backend was killed. */
export async function undoCutImports(): Promise<void> {
  const names = await readdir(DATA_DIR);
  for (const name of names.filter(name => name.startsWith(PREFIX))) {
    const root = join(DATA_DIR, name);
    const journal = readJsonFile<Partial<Journal>>(join(root, 'journal.json'), () => ({}));
    const { id = '', entries = [], isStranded } = journal;
    if (isStranded) continue;
    const recovery = openRecovery(root, { id, entries });
    try {
      if (!isAppImportStored(id)) await recovery.rollback();
      await recovery.cleanup();
    } catch (error) {
      console.error('[AppPackage] An import could not be undone:', messageOf(error));
    }
  }
}

/** In one step, also when the user keeps one of the folders on another disk. */
async function move(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await slowDisk.copy(from, `${to}.part`);
    await rename(`${to}.part`, to);
    await removePath(from);
  }
}
