/*
 * Copies the skills of a package and the app's own folders into place, each through a staging
 * folder of the recovery.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { SKILLS_DIR } from '../../../../config.ts';
import { slowDisk } from '../../disk/index.ts';
import { replaceAgents } from '../pageAgents.ts';
import type { InstalledIds } from './definitions.ts';
import type { AppPackage } from './package.ts';
import type { ImportRecovery } from './recovery.ts';

export async function installSkills(
  source: AppPackage,
  wantsOverwrite: (item: string) => boolean,
  recovery: ImportRecovery,
): Promise<void> {
  // A skill of the same name that is here stays unless the user has chosen to overwrite it.
  for (const name of source.list('skills')) {
    const place = join(SKILLS_DIR, name);
    if (existsSync(place) && !wantsOverwrite(`skill:${name}`)) continue;
    await recovery.replace(place, staging => slowDisk.copy(source.path('skills', name), staging));
  }
}

/** The app's own files. What its programs have written here stays. */
export async function installAppFiles(
  source: AppPackage,
  folder: string,
  recovery: ImportRecovery,
  ids: InstalledIds,
): Promise<void> {
  const { ui, runtime } = source.manifest;
  const pages = ui ? ['ui', 'ui-vendor'].filter(name => source.has(name)) : [];
  // Only the last part of a path names the destination: `['resources', 'data']` ends up as `data`
  // right in the app's folder.
  const merged = [...source.list('resources').map(name => ['resources', name]), ...pages.map(name => [name])];
  const wanted = [...merged, ...(runtime ? [['runtime']] : [])];
  if (wanted.length > 0 && !existsSync(folder)) {
    // The recovery has to hear of the folder before it is made.
    await recovery.captureWrite(folder);
    mkdirSync(folder, { recursive: true });
  }
  for (const path of wanted) {
    const name = path.at(-1)!;
    const copy = async (staging: string) => {
      if (source.has(...path)) await slowDisk.copy(source.path(...path), staging);
      if (name === 'ui' && ui?.type === 'composed')
        replaceAgents(staging, agent => ids.agent(agent) ?? agent);
    };
    // Only the package's own `['runtime']` is replaced without merging; `['resources', 'runtime']`
    // has two parts and is merged.
    await recovery.replace(join(folder, name), copy, { merge: name !== 'runtime' || path.length > 1 });
  }
}
