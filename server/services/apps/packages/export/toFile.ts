import { randomUUID } from 'node:crypto';
import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { DATA_DIR } from '../../../../config.ts';
import { writeWhole } from '../../../../shared/wholeFile.ts';
import { existingJob } from './check.ts';
import { type Delivery, exportApp, safeTitle } from './pack.ts';

export interface ExportedFile extends Delivery {
  filePath: string;
  bytes: number;
}

/** The same as a file in the folder for exports. */
export async function exportAppToFile(appId: string, body: unknown = {}): Promise<ExportedFile> {
  const { appMeta, title } = existingJob(appId);
  const { archive, ready, verification } = await exportApp(appId, body);
  const folder = join(DATA_DIR, 'exports', 'apps');
  const name = safeTitle(appMeta?.title || title || appId).slice(0, 80);
  const filePath = join(folder, `${name}-${appId}-${randomUUID()}.vnxapp`);
  try {
    await mkdir(folder, { recursive: true });
    await writeWhole(filePath, archive);
    return { filePath, bytes: (await stat(filePath)).size, ready, verification };
  } catch (error) {
    archive.destroy();
    throw error;
  }
}
