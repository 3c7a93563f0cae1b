/*
 * Makes and checks releases whose id is the hash of their content. Both exported functions go
 * through `readRelease`, which checks the members, takes the id out and hashes the rest. One then
 * puts the computed id in, the other compares it with the id that was there.
 */
import type { ShellDefinition, ShellRelease } from '../records/twinShell.ts';
import { contentHash } from './canonical.ts';
import { collectLogicalKeys } from './logicalKeys.ts';
import { fail } from './protocolError.ts';
import { assertRecord, assertString } from './values.ts';

/** A version of a structure, named by the hash of all that it holds. */
export function createShellRelease(input: {
  shellId: string;
  version: string;
  definition: ShellDefinition;
  /**
   * Further members are kept and hashed too, so any of them changes the id.
   */
  [member: string]: unknown;
}): ShellRelease {
  const { content, releaseId } = readRelease(input);
  // A deep copy, so later changes to the input can't make the content differ from its id.
  return { ...structuredClone(content), releaseId } as ShellRelease;
}

/** The same release, if it is what its name says. */
export function assertShellRelease(release: unknown): ShellRelease {
  assertRecord(release, 'INVALID_SHELL');
  assertString(release.releaseId, 'INVALID_SHELL_RELEASE_ID');
  if (readRelease(release).releaseId !== release.releaseId) fail('SHELL_HASH_MISMATCH');
  return release as ShellRelease;
}

function readRelease(release: unknown): { content: Record<string, unknown>; releaseId: string } {
  assertRecord(release, 'INVALID_SHELL');
  assertString(release.shellId, 'INVALID_SHELL_ID');
  assertString(release.version, 'INVALID_SHELL_VERSION');
  assertRecord(release.definition, 'INVALID_SHELL_DEFINITION');
  // Called for its refusal of bad or doubled keys; what it returns isn't needed.
  collectLogicalKeys(release.definition);
  // The id can't be part of what it is computed from.
  const { releaseId: _, ...content } = release;
  return { content, releaseId: contentHash(content) };
}
