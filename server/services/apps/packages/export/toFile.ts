import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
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
  const folder = join(DATA_DIR, 'exports', 'apps');
  await mkdir(folder, { recursive: true });
  const { archive, ready, verification } = await exportApp(appId, body);
  const name = safeTitle(appMeta?.title || title || appId).slice(0, 80);
  const filePath = join(folder, `${name}-${appId}-${randomUUID()}.vnxapp`);
  try {
    const bytes = await writeWhole(filePath, archive);
    return { filePath, bytes, ready, verification };
  } catch (error) {
    archive.destroy();
    throw error;
  }
}
