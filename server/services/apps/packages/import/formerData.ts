import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { wasAppHere } from '../../../../models/formerApps.ts';
import { getJob } from '../../../../models/job.ts';
import { canNameFile } from '../../../../shared/rules/files/fileName.ts';
import { APP_DATA_ROOT, workspaceDir } from '../../../../storage/appWorkspace.ts';
import type { ImportRecovery } from './recovery.ts';

/** Whether an app that was deleted here has left data under this id. */
export function hasFormerData(id: string): boolean {
  if (!canNameFile(id) || getJob(id)) return false;
  if (wasAppHere(id)) return true;
  try {
    return readdirSync(workspaceDir(id)).length > 0;
  } catch {
    return false;
  }
}

const LONGEST_ID = 150;

/** How a deleted app is called once another one has its id. No package can guess it. */
export const formerName = (id: string): string =>
  `${id.slice(0, LONGEST_ID)}.${new Date().toISOString().slice(0, 10)}-${randomBytes(6).toString('hex')}`;

/** Puts its folder beside that of the other one. */
export async function setAside(id: string, name: string, recovery: ImportRecovery): Promise<void> {
  const folder = workspaceDir(id);
  if (existsSync(folder)) await recovery.setAside(folder, join(APP_DATA_ROOT, name));
}
