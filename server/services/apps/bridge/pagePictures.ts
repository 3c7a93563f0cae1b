import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Job } from '../../../shared/records/jobs.ts';
import { checkFs } from '../permissions/index.ts';

const KEPT = 50;

/** Each time an agent looks at the page of an app or acts in it, whoever shows that may add a picture. */
export async function forgetOldPictures(app: Job): Promise<void> {
  try {
    const folder = checkFs(app, 'browser-shots', true);
    const names = (await readdir(folder)).filter(name => /^\d+\.png$/.test(name));
    // They are named by their times.
    for (const name of names.sort().slice(0, -KEPT)) await rm(join(folder, name), { force: true });
  } catch {
    // There are none yet.
  }
}
