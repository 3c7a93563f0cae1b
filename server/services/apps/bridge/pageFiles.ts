import { join, relative, resolve, sep } from 'node:path';
import { getJob } from '../../../models/job.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { leadsInto } from '../../../storage/places.ts';
import { isPublished } from '../authoring/line.ts';

interface PageFile {
  folder: string;
  path: string;
  /** A page without an origin may load it as a module or font: what was built for pages holds nothing else. */
  isForModules: boolean;
}

/** A file that the page of an app loads by itself, or the status with which that is refused. */
export function findPageFile(appId: string, path: string): PageFile | 403 | 404 {
  if (!isPublished(getJob(appId))) return 404;
  const folder = workspaceDir(appId);
  const file = resolve(join(folder, path));
  if (!leadsInto(file, folder)) return 403;
  const own = relative(folder, file).replaceAll(sep, '/');
  // What the page keeps there, it gets from the bridge; pages of others could ask for it here.
  const isStorage = /^kv\.json(?:$|[ .:])/i.test(own) || leadsInto(file, join(folder, 'kv.json'));
  if (isStorage) return 404;
  return { folder, path: own, isForModules: /^(ui\/components\/[^/]+\.js|ui-vendor\/.+)$/s.test(own) };
}
