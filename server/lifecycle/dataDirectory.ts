import { chmodSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { CONFIG_DIR, DATA_DIR, DB_FILE, DOCS_DIR, LIBRARIES_DIR, UPLOADS_DIR } from '../config.ts';
import { PLANDECKS_DIR, PLANDECKS_MD_DIR } from '../storage/plandecks/index.ts';

const FOLDERS = [
  CONFIG_DIR,
  dirname(DB_FILE),
  DOCS_DIR,
  LIBRARIES_DIR,
  PLANDECKS_DIR,
  PLANDECKS_MD_DIR,
  UPLOADS_DIR,
];

/** Makes the folders that everything else relies on. */
export function makeDataFolders(): void {
  mkdirSync(DATA_DIR, { recursive: true, mode: 0o700 });
  closeToOthers(DATA_DIR);
  for (const folder of FOLDERS) mkdirSync(folder, { recursive: true });
}

/** Keys and conversations lie in there: nobody else on this computer gets in. */
function closeToOthers(folder: string): void {
  try {
    chmodSync(folder, 0o700);
  } catch (error) {
    // Some file systems know no rights, and some folders belong to somebody else.
    console.warn(`[Startup] ${folder} may be open to other users:`, (error as Error).message);
  }
}
