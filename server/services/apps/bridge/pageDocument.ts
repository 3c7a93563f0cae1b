import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Job } from '../../../shared/records/jobs.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { faultInWords } from './faults.ts';

/** The document of which the workbench draws the page, as its author wrote it. */
export async function readPageDocument(app: Job): Promise<unknown> {
  try {
    return JSON.parse(await readFile(join(workspaceDir(app.id), 'ui', 'app.json'), 'utf8'));
  } catch {
    throw faultInWords('NOT_FOUND', 'no composed ui');
  }
}
