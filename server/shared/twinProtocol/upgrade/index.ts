/*
 * Joins comparisons of structure and fields with the planned migrations into one preview, all read
 * against the same projection. Both releases pass `assertShellRelease` first, and the rest works
 * on what that returns. The result only describes the upgrade.
 */
import type { ShellRelease, UpgradePreview } from '../../records/twinShell.ts';
import type { TwinProjection } from '../../records/twins.ts';
import { createProjection } from '../projection/index.ts';
import { fail } from '../protocolError.ts';
import { assertShellRelease } from '../releases.ts';
import { compareFields } from './compareFields.ts';
import { compareStructure } from './compareStructure.ts';
import { planMigrations } from './migrations.ts';

/** What another release would change in a business, and what of its past stands in the way. */
export function previewShellUpgrade(
  currentRelease: ShellRelease,
  nextRelease: ShellRelease,
  projection: TwinProjection = createProjection(),
): UpgradePreview {
  const [current, next] = [assertShellRelease(currentRelease), assertShellRelease(nextRelease)];
  // Releases with different shell ids aren't compared; this ends the preview with an error.
  if (current.shellId !== next.shellId) fail('SHELL_LINE_MISMATCH');
  const structure = compareStructure(current.definition, next.definition, projection);
  const fields = compareFields(current.definition, next.definition, projection);
  const { migrations, issues } = planMigrations(current, next, projection);
  const found = [...structure.issues, ...fields.issues, ...issues];
  // One blocking issue is enough to make the upgrade incompatible; issues that don't block are
  // listed and leave it compatible.
  return {
    shellId: next.shellId,
    fromReleaseId: current.releaseId,
    toReleaseId: next.releaseId,
    fromVersion: current.version,
    toVersion: next.version,
    changes: [...structure.changes, ...fields.changes],
    issues: found,
    migrations,
    compatible: !found.some(({ blocking }) => blocking),
  };
}
