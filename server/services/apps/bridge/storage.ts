import { join } from 'node:path';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { readJsonFile, writeJsonFile } from '../../../storage/jsonFile.ts';
import { fault, tellDiskFaults } from './faults.ts';

const MAX_VALUE_BYTES = 256 * 1024;

interface StorageWish {
  op?: unknown;
  key?: unknown;
  value?: unknown;
}

/** The values that the page of an app keeps under names of its own. */
export const useStorage = (app: Job, wish: StorageWish): Promise<object> =>
  tellDiskFaults(async () => use(app, wish));

/** In one go, as two calls would otherwise undo each other. */
function use(app: Job, { op, key, value }: StorageWish): object {
  if (typeof key !== 'string' || !key) throw fault('INVALID_ARGUMENT', 'keyMissing');
  const file = join(workspaceDir(app.id), 'kv.json');
  const store: Record<string, unknown> = readJsonFile(file, () => ({}));
  if (op === 'get') return { value: Object.hasOwn(store, key) ? store[key] : null };
  if (op !== 'set') throw fault('INVALID_ARGUMENT', 'unknownStorageOperation', { op });

  const size = value === undefined ? 0 : Buffer.byteLength(JSON.stringify(value));
  if (size > MAX_VALUE_BYTES) throw fault('INVALID_ARGUMENT', 'valueTooLarge');
  const others = Object.entries(store).filter(([name]) => name !== key);
  // Not by assignment: `__proto__` is a name like any other.
  const entries = value === undefined ? others : [...others, [key, value] as const];
  writeJsonFile(file, Object.fromEntries(entries), { isCompact: true });
  return { ok: true };
}
