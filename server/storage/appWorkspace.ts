import { readdirSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { DATA_DIR } from '../config.ts';
import { resolveAppDataJobId } from '../models/appWorkflows.ts';
import { canNameFile } from '../shared/rules/files/fileName.ts';
import { followLinks } from './places.ts';

/** Holds a folder for each app, and one for each other job whose agents have written files. */
export const APP_DATA_ROOT = join(DATA_DIR, 'app-data');

/** The folder of an app, which all its workflows share. It need not be there yet. */
export function workspaceDir(jobId: string): string {
  const name = resolveAppDataJobId(jobId);
  if (!canNameFile(name)) throw new Error(`No job can be called "${name}"`);
  return join(APP_DATA_ROOT, name);
}

/**
 * Whether a path leads to the programs of an app, by whatever links, or to new ones that are about to take their place.
 * Where case is ignored, they may get their folder under a name that somebody else has given it.
 */
export function leadsToPrograms(path: string): boolean {
  const [app, folder = ''] = relative(followLinks(APP_DATA_ROOT), followLinks(path)).split(sep);
  return app !== '..' && /^(runtime|\.runtime-.+)$/i.test(folder);
}

/** The files that came with a mini app, for the agents who work on its jobs. */
export interface AppWorkspace {
  folder: string;
  entries: string[];
}

/** Null for a job that has no such files. */
export function findAppWorkspace(jobId: string): AppWorkspace | null {
  if (!canNameFile(jobId)) return null;
  const folder = workspaceDir(jobId);
  try {
    const entries = readdirSync(folder);
    return entries.length > 0 ? { folder, entries } : null;
  } catch {
    return null;
  }
}

export function appWorkspaceNotice({ folder, entries }: AppWorkspace): string {
  return `[App Workspace]
This app bundles resource files at: ${folder}
Contents: ${entries.join(', ')}
References like ./<name> point into this directory (already expanded to absolute paths in the text). Read/write app files directly under this directory.

`;
}

/** Turns `./<name>` into the path of that file. */
export function applyAppWorkspace(text: string, workspace: AppWorkspace | null): string {
  return (workspace?.entries ?? []).reduce(
    (expanded, name) => expanded.replaceAll(`./${name}`, () => join(workspace!.folder, name)),
    text,
  );
}

/** What a turn is told that works for the job; null when there is nothing to tell. */
export function appWorkspaceSection(jobId: string): string | null {
  const workspace = findAppWorkspace(jobId);
  return workspace && appWorkspaceNotice(workspace).trim();
}
