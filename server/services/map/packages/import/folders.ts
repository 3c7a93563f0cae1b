import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { UPLOADS_DIR } from '../../../../config.ts';
import { Refusal } from '../../../../shared/refusal.ts';

const PREFIX = 'vnxmap-import-';
const KEPT_MS = 24 * 60 * 60 * 1000;

/** Where a package waits, unpacked, for the choices of the user, also while the backend is closed. */
export function newFolder(): string {
  void removeForgotten();
  return join(UPLOADS_DIR, PREFIX + randomUUID());
}

/** Those about which nobody has decided for a day. */
async function removeForgotten(): Promise<void> {
  for (const name of await readdir(UPLOADS_DIR).catch(() => [])) {
    if (!name.startsWith(PREFIX)) continue;
    const folder = join(UPLOADS_DIR, name);
    const isOld = await stat(folder).then(
      ({ mtimeMs }) => Date.now() - mtimeMs > KEPT_MS,
      () => false,
    );
    if (isOld) await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** The folder that the page names, if it is one of these. */
export function preparedFolder(given: unknown): string {
  const folder = resolve(String(given ?? ''));
  const isOurs = dirname(folder) === resolve(UPLOADS_DIR) && folder.startsWith(join(UPLOADS_DIR, PREFIX));
  if (isOurs && existsSync(join(folder, 'manifest.json'))) return folder;
  throw new Refusal(400, '导入准备已失效，请重新选择包', { code: 'MAP_IMPORT_EXPIRED' });
}
