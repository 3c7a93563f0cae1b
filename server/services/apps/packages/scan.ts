/*
 * Lists what an app may need from this computer, for its author to choose from. scanApp collects
 * the references, turns them into labelled texts, and compares these with the installed skills,
 * servers and libraries to suggest some; documents are listed without a suggestion. The same texts
 * yield the paths, and together with a map of files and folders they are searched for secrets at
 * the end, so that map must be complete by then.
 */
import { accessSync, constants, readdirSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { LIBRARIES_DIR, SKILLS_DIR } from '../../../config.ts';
import { getJob } from '../../../models/job.ts';
import { countEntries, listLibraryRows } from '../../../models/libraries.ts';
import type { AppScan, ScannedPath } from '../../../shared/records/appPackages.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { findAppWorkspace, workspaceDir } from '../../../storage/appWorkspace.ts';
import { listMcpServers } from '../../../storage/settings/index.ts';
import { packableDocuments } from '../../knowledge/index.ts';
import { slowDisk } from '../disk/index.ts';
import { findInFiles, skillFolders } from './export/files.ts';
import { OWN_NAMES } from './export/rewrites.ts';
import { findPaths } from './findPaths.ts';
import { findSecrets, type LabelledText } from './findSecrets.ts';
import { collectReferences } from './references.ts';
import { instructionsOf, mentions, recordsOf } from './texts.ts';

/** What an app relies on that only this computer has: its author decides about each of these. */
export async function scanApp(appId: string): Promise<AppScan> {
  const job = getJob(appId);
  if (!job) throw new Refusal(404, 'Job not found');
  const references = collectReferences(job);
  const texts = instructionsOf(references);
  // The line break keeps the texts apart: without it, one that ends in `pdf` and one that begins
  // with `tools` would run together, and `mentions` would no longer find `pdf`.
  const all = texts.map(({ text }) => text).join('\n');
  // All skills are offered, but suggested only when named as a whole word. `pdf-tools` doesn't
  // suggest `pdf`, since `mentions` takes the hyphen for a part of the word.
  const skills = await Promise.all(
    skillNames().map(async name => ({
      name,
      sizeBytes: await slowDisk.sizeOf(join(SKILLS_DIR, name)),
      suggested: mentions(all, name),
    })),
  );
  // Skills that aren't suggested are left out of the search for secrets. The map that begins here
  // takes up the app's own files, its page and programs, and readable foreign files below.
  const folders = skillFolders(skills.filter(({ suggested }) => suggested));
  const [own, foreign] = [ownFiles(appId, texts), foreignPaths(texts)];
  for (const { path } of own) folders.set(`resources/${basename(path)}`, path);
  for (const name of ['ui', 'ui-vendor', ...(job.appMeta?.runtime ? ['runtime'] : [])]) {
    folders.set(name, join(workspaceDir(appId), name));
  }
  // Of others, whole folders may be as large as the disk.
  for (const { path } of foreign.filter(isReadable)) folders.set(path, path);
  return {
    paths: [...own, ...foreign],
    mcpServers: listMcpServers().map(({ id, name, transport = '' }) => ({
      id,
      name,
      transport,
      suggested: mentions(all, name),
    })),
    skills,
    libraries: await Promise.all(
      listLibraryRows().map(async ({ id, name }) => ({
        id,
        name,
        entryCount: countEntries(id),
        sizeBytes: await slowDisk.sizeOf(join(LIBRARIES_DIR, id)),
        suggested: all.includes(`[[library:${id}`) || mentions(all, name),
      })),
    ),
    docs: await Promise.all(
      (await packableDocuments()).map(async ({ id, folder, title, dir }) => ({
        id,
        folder,
        title,
        sizeBytes: await slowDisk.sizeOf(dir),
      })),
    ),
    sensitive: [...findSecrets([...texts, ...recordsOf(references)]), ...(await findInFiles(folders))],
  };
}

/** What came with the app, or was made in it, and is needed again. They come first, so that they keep their names. */
function ownFiles(appId: string, texts: LabelledText[]): ScannedPath[] {
  // An app without a workspace has no entries, and so no files of its own.
  const { folder = '', entries = [] } = findAppWorkspace(appId) ?? {};
  return entries
    .filter(name => !name.startsWith('.') && !OWN_NAMES.includes(name))
    .map(name => {
      // Only names written with `./` in front count, as in `./prices.csv`; a file that no text
      // names like this is not listed. Steps with the same title share a label, which the set then
      // keeps once.
      const occurrences = texts.filter(({ text }) => text.includes(`./${name}`)).map(({ label }) => label);
      return { path: join(folder, name), occurrences: [...new Set(occurrences)], isOwn: true as const };
    })
    .filter(({ occurrences }) => occurrences.length > 0);
}

function foreignPaths(texts: LabelledText[]): ScannedPath[] {
  const paths = new Map<string, Set<string>>();
  for (const { label, text } of texts) {
    // A path found in several texts stays one entry that gathers their labels, at the place where
    // it was first found.
    for (const path of findPaths(text)) paths.set(path, (paths.get(path) ?? new Set()).add(label));
  }
  return [...paths].map(([path, labels]) => ({ path, occurrences: [...labels] }));
}

/** What the system keeps in files without a size may never end. */
function isReadable({ path }: ScannedPath): boolean {
  // Both calls throw for a path that doesn't exist, which counts as unreadable. A folder fails
  // `isFile`, so it is still listed among the paths but not searched.
  try {
    accessSync(path, constants.R_OK);
    const stats = statSync(path);
    return stats.isFile() && stats.size > 0;
  } catch {
    return false;
  }
}

function skillNames(): string[] {
  try {
    // A symbolic link to a folder is no directory to these entries, so a skill that is linked in
    // isn't listed. If the folder can't be read, there are simply no skills to offer.
    return readdirSync(SKILLS_DIR, { withFileTypes: true })
      .filter(entry => entry.isDirectory())
      .map(({ name }) => name);
  } catch {
    return [];
  }
}
