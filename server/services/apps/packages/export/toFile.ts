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

export const EXPORTS_DIR = join(DATA_DIR, 'exports', 'apps');

/** The same as a file. */
export async function exportAppToFile(
  appId: string,
  folder = EXPORTS_DIR,
  decisions: object = {},
): Promise<ExportedFile> {
  const { appMeta, title } = existingJob(appId);
  await mkdir(folder, { recursive: true });
  const { archive, ready, verification } = await exportApp(appId, decisions);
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
