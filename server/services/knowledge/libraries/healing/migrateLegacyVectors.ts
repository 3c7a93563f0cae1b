import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_DIR } from '../../../../config.ts';
import { renameSync } from '../../../../shared/rename.ts';

/**
 * Earlier releases kept the vectors of libraries in a folder of another database. It is set aside: the healing that
 * follows finds entries without any pieces, and reads their files.
 */
export async function migrateLegacyVectors(): Promise<void> {
  const folder = join(DATA_DIR, 'library_vectors');
  if (!existsSync(folder)) return;
  renameSync(folder, `${folder}.lancedb.bak`);
  console.log('[LibraryEngine] 旧向量库已移开，条目将重新索引');
}
