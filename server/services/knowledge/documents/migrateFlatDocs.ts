import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DOCS_DIR } from '../../../config.ts';
import { replaceFile } from '../../../storage/jsonFile.ts';
import { CONTENT_FILE } from './folderPath.ts';

/** Documents were single files once; each becomes a folder of its own. */
export function migrateFlatDocs(): void {
  try {
    const names = readdirSync(DOCS_DIR, { withFileTypes: true })
      .filter(entry => entry.isFile() && entry.name.endsWith('.md'))
      .map(entry => entry.name);
    if (names.length === 0) return;
    console.log(`[Docs] Migrating ${names.length} flat .md files to directory structure...`);
    for (const name of names) migrate(name);
  } catch (error) {
    console.warn('[Docs] Migration error:', (error as Error).message);
  }
}

function migrate(name: string): void {
  const id = name.slice(0, -'.md'.length);
  mkdirSync(join(DOCS_DIR, id), { recursive: true });
  const target = join(DOCS_DIR, id, CONTENT_FILE);
  // It is there when an earlier start was ended before it could remove the old file.
  if (!existsSync(target)) replaceFile(target, readFileSync(join(DOCS_DIR, name)));
  rmSync(join(DOCS_DIR, name));
  console.log(`[Docs] Migrated ${name} -> ${id}/${CONTENT_FILE}`);
}
