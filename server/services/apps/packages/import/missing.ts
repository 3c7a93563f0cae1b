/*
 * Tells which external dependencies in an app's manifest have no counterpart among the MCP
 * servers, skills and libraries here, by looking up each one by name with the check for its kind.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { SKILLS_DIR } from '../../../../config.ts';
import { listLibraryRows } from '../../../../models/libraries.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { MissingItem } from '../../../../shared/records/appPackages.ts';
import type { AppManifest } from '../../../../shared/records/apps.ts';
import { canNameFile } from '../../../../shared/rules/files/fileName.ts';
import { listMcpServers } from '../../../../storage/settings/index.ts';

const IS_HERE: Record<MissingItem['kind'], (name: string) => boolean> = {
  mcp: name => listMcpServers().some(server => server.name === name),
  // The name must pass canNameFile before it becomes part of a path below the skills folder.
  skill: name => canNameFile(name) && existsSync(join(SKILLS_DIR, name)),
  library: name => listLibraryRows().some(library => library.name === name),
};

/** What an app works with that its author has kept, and that isn't here either. */
export function missingItems({ dependencies }: AppManifest): MissingItem[] {
  const kept: unknown = dependencies?.external;
  // Anything but a list counts as empty. Entries without a string name or with a kind outside
  // IS_HERE drop out first, so the lookup by kind below finds a function.
  return (Array.isArray(kept) ? kept : [])
    .filter(
      (item): item is MissingItem =>
        isRecord(item) && typeof item.name === 'string' && Object.hasOwn(IS_HERE, String(item.kind)),
    )
    .filter(({ kind, name }) => !IS_HERE[kind](name))
    .map(({ kind, name }) => ({ kind, name }));
}
