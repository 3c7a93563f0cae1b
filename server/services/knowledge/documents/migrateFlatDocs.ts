import { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DOCS_DIR } from '../../../config.ts';
import { CONTENT_FILE } from './folderPath.ts';

/** Documents were single files once; each becomes a folder of its own. */
export function migrateFlatDocs(): void {
  const files = readdirSync(DOCS_DIR, { withFileTypes: true }).filter(
    entry => entry.isFile() && entry.name.endsWith('.md'),
  );
  if (files.length === 0) return;
  console.log(`[Docs] Migrating ${files.length} flat .md files to directory structure...`);
  for (const { name } of files) {
    const id = name.slice(0, -'.md'.length);
    try {
      mkdirSync(join(DOCS_DIR, id), { recursive: true });
      const target = join(DOCS_DIR, id, CONTENT_FILE);
      // It is there when an earlier start was ended before it could remove the old file.
      if (!existsSync(target)) copyFileSync(join(DOCS_DIR, name), target);
      rmSync(join(DOCS_DIR, name));
      console.log(`[Docs] Migrated ${name} -> ${id}/${CONTENT_FILE}`);
    } catch (error) {
      console.warn('[Docs] Migration error:', (error as Error).message);
    }
  }
}
