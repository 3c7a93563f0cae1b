import { realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { t } from '../../../../i18n/index.ts';
import type {
  AppPackage,
  ExternalResource,
  RuntimeIssueCode,
} from '../../../../shared/records/appRuntime.ts';
import { type AppSettings, externalBinding, externalProblem } from '../bindings.ts';
import { inside, safeRelative } from '../paths.ts';

interface ProjectUse {
  /** The program. */
  id: string;
  project: ExternalResource | undefined;
  job: AppSettings;
  /** The app starts without the program. */
  isOptional: boolean;
  add: (code: RuntimeIssueCode, message: string) => void;
}

/** Checks a program that runs from a folder of the user's own. */
export function checkProjectPackage(declared: AppPackage, use: ProjectUse): void {
  const { id, project, job, isOptional, add } = use;
  if (isOptional) return;
  const problem = externalProblem(job, project);
  if (problem) {
    // What the whole app needs is told once for each platform.
    if (project?.required !== true) add(problem.code, `${id}: ${problem.message}`);
    return;
  }
  const root = realpathSync(externalBinding(job, project)!);
  const { entry, interpreter, executable, cwd } = declared;
  for (const path of [entry, interpreter, executable]) {
    if (path === undefined || find(root, path)?.isFile()) continue;
    add('EXTERNAL_PROJECT_FILE_MISSING', `${id}: ${t('appFaults.projectFileMissing', { path })}`);
  }
  if (cwd !== undefined && !find(root, cwd)?.isDirectory()) {
    add('EXTERNAL_PROJECT_CWD_MISSING', `${id}: ${t('appFaults.projectFolderMissing', { path: cwd })}`);
  }
}

/** What lies there inside the folder; links don't lead out of it. */
function find(root: string, path: string) {
  if (!safeRelative(path)) return null;
  try {
    const place = realpathSync(join(root, path));
    return inside(place, root) ? statSync(place) : null;
  } catch {
    return null;
  }
}
