import type { Dirent } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve, sep } from 'node:path';
import { getJob } from '../../../models/job.ts';
import { listMounts } from '../../../models/map/mounts.ts';
import type { OutputFile } from '../../../shared/records/nodeRuns.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { canNameFile } from '../../../shared/rules/files/fileName.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';

const MAX_FILES = 50;
/** Folders below that of a job. */
const MAX_DEPTH = 3;
/** The page of an app and pictures of it, its programs and what these print. */
const PART_OF_APP = /^(?:ui|ui-vendor|browser-shots|runtime|runtime-data\/logs)\//;

/** The newest files that the jobs of a node have left in their folders. */
export async function listOutputs(nodeId: string): Promise<OutputFile[]> {
  const files = await Promise.all(outputFolders(nodeId).map(listFolder));
  return files
    .flat()
    .sort((one, other) => other.mtime.localeCompare(one.mtime))
    .slice(0, MAX_FILES);
}

/**
 * The absolute path of such a file; links don't lead out of the folder. Where several jobs have left one of this name,
 * the time tells which is meant.
 */
export async function findOutput(nodeId: string, path: unknown, mtime?: unknown): Promise<string> {
  if (typeof path !== 'string' || !path || path.includes('..') || isAbsolute(path)) {
    throw new Refusal(400, 'invalid path');
  }
  const found: string[] = [];
  for (const folder of outputFolders(nodeId)) {
    const file = await findFile(folder, resolve(folder, path));
    if (typeof file !== 'string') continue;
    if ((await stat(file)).mtime.toISOString() === mtime) return file;
    found.push(file);
  }
  if (!found[0]) throw new Refusal(404, 'file not found');
  return found[0];
}

/** The real path of a file if it lies in the folder, also after all links; else why there is none. */
export async function findFile(
  folder: string,
  path: string,
): Promise<string | { reason: 'missing' | 'outside' }> {
  if (!path.startsWith(folder + sep)) return { reason: 'outside' };
  try {
    const [realFolder, file] = await Promise.all([realpath(folder), realpath(path)]);
    const isInside = file.startsWith(realFolder + sep) && (await stat(file)).isFile();
    return isInside ? file : { reason: 'outside' };
  } catch {
    return { reason: 'missing' };
  }
}

function outputFolders(nodeId: string): string[] {
  const jobIds = listMounts(nodeId, 'app', 'workflow').map(mount => mount.item_id);
  return [...new Set(jobIds.filter(canNameFile).map(workspaceDir))];
}

async function listFolder(folder: string): Promise<OutputFile[]> {
  const { ui, runtime } = getJob(basename(folder))?.appMeta ?? {};
  const files = await walk(folder, '', MAX_DEPTH);
  return ui || runtime ? files.filter(({ name }) => !PART_OF_APP.test(name)) : files;
}

async function walk(folder: string, path: string, depth: number): Promise<OutputFile[]> {
  const entries = await readdir(join(folder, path), { withFileTypes: true }).catch((): Dirent[] => []);
  const found = entries
    .filter(({ name }) => !name.startsWith('.') && name !== 'kv.json')
    .map(async entry => {
      const name = path ? `${path}/${entry.name}` : entry.name;
      if (entry.isDirectory()) return depth > 0 ? walk(folder, name, depth - 1) : [];
      const stats = await stat(join(folder, name)).catch(() => null);
      return stats?.isFile() ? [{ name, size: stats.size, mtime: stats.mtime.toISOString() }] : [];
    });
  return (await Promise.all(found)).flat();
}
