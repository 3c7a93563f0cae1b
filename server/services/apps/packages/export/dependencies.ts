/*
 * Works out which servers, skills, libraries, documents and resources go into a package, and which
 * are merely named as external. It walks through the author's decisions kind by kind and looks
 * each one up in what this computer has; what isn't found is skipped silently. A server, skill or
 * library that exists but isn't bundled is reported only if the texts mention it. The folders of
 * documents are returned beside the lists, because the dependencies themselves hold no path of
 * this computer for them.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { LIBRARIES_DIR, SKILLS_DIR } from '../../../../config.ts';
import { t } from '../../../../i18n/index.ts';
import { countEntries, getLibraryRow } from '../../../../models/libraries.ts';
import { withoutKeys } from '../../../../shared/keys/index.ts';
import type { AppDependencies } from '../../../../shared/records/apps.ts';
import type { McpServerEntry } from '../../../../shared/records/runtime.ts';
import { canNameFile } from '../../../../shared/rules/files/fileName.ts';
import { listMcpServers } from '../../../../storage/settings/index.ts';
import { packableDocuments } from '../../../knowledge/index.ts';
import { slowDisk } from '../../disk/index.ts';
import { mentions } from '../texts.ts';
import type { ExportDecisions } from './decisions.ts';
import type { Rewrites } from './rewrites.ts';

/** `texts` are the instructions of the app, in which things may be mentioned that don't go along. */
export async function collectDependencies(
  decisions: ExportDecisions,
  { resources }: Rewrites,
  texts: string,
): Promise<{ dependencies: AppDependencies; docFolders: Map<string, string> }> {
  const bundled: AppDependencies['bundled'] = {
    mcpServers: [],
    skills: [],
    libraries: [],
    docs: [],
    resources: [],
  };
  const external: AppDependencies['external'] = [];
  const miss = (kind: 'mcp' | 'skill' | 'library', name: string) =>
    external.push({ kind, name, detail: t('appPackage.notBundled') });

  const servers = listMcpServers();
  // Compares whole values: a key counts as decided once it is listed among the sensitive ones,
  // whatever the action there.
  const isDecided = (key: string) => decisions.sensitive.some(({ value }) => value === key);
  for (const { id, bundle, keepEnv } of decisions.mcp) {
    const server = servers.find(entry => entry.id === id);
    if (!server) continue;
    // Only true itself bundles, not a text such as "true". Values are emptied first, so
    // withoutKeys sees just those variables and headers that keepEnv names.
    if (bundle === true) bundled.mcpServers.push(withoutKeys(withoutValues(server, keepEnv), isDecided));
    else if (mentions(texts, server.name)) miss('mcp', server.name);
  }
  for (const { name, bundle } of decisions.skills) {
    const folder = join(SKILLS_DIR, name);
    // The name is checked before the disk is asked, since it becomes part of a path.
    if (!canNameFile(name) || !existsSync(folder)) continue;
    if (bundle === true) bundled.skills.push({ name, sizeBytes: await slowDisk.sizeOf(folder) });
    else if (mentions(texts, name)) miss('skill', name);
  }
  for (const { id, bundle } of decisions.libraries) {
    const library = getLibraryRow(id);
    // The row is looked up first, so the folder below is measured only for a library that exists.
    if (!library) continue;
    const { name } = library;
    if (bundle === true) {
      const sizeBytes = await slowDisk.sizeOf(join(LIBRARIES_DIR, id));
      bundled.libraries.push({ id, name, entryCount: countEntries(id), sizeBytes });
    } else if (texts.includes(`[[library:${id}`) || mentions(texts, name)) miss('library', name);
  }
  // Resources come from the rewrites and need no decision here.
  for (const [path, source] of resources) {
    bundled.resources.push({ path, sizeBytes: await slowDisk.sizeOf(source) });
  }
  // The documents are listed only when at least one was chosen.
  const documents = decisions.docs.length > 0 ? await packableDocuments() : [];
  const docFolders = new Map<string, string>();
  for (const { id } of decisions.docs) {
    const doc = documents.find(entry => entry.id === id);
    // A document chosen twice is packed once.
    if (!doc || docFolders.has(id)) continue;
    const { folder, title, dir } = doc;
    bundled.docs.push({ id, folder, title, sizeBytes: await slowDisk.sizeOf(dir) });
    docFolders.set(id, dir);
  }
  return { dependencies: { bundled, external }, docFolders };
}

/** Variables and headers hold keys more often than not: their values stay here unless the author wants it. */
function withoutValues(server: McpServerEntry, kept: string[]): McpServerEntry {
  // Names stay even when their values go: with A kept, { A: '1', B: '2' } becomes { A: '1', B: ''
  // }.
  const emptied = (values: Record<string, string>) =>
    Object.fromEntries(
      Object.entries(values).map(([name, value]) => [name, kept.includes(name) ? value : '']),
    );
  const { env, headers } = server;
  // A server without env or headers doesn't gain an empty one.
  return { ...server, ...(env && { env: emptied(env) }), ...(headers && { headers: emptied(headers) }) };
}
