import type { ShellRelease } from '../../../shared/records/twinShell.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { assertShellRelease } from '../../../shared/twinProtocol/index.ts';
import { requireTwin } from '../twinReplica/index.ts';

/** The release that a shared business has now, as its author published it. */
export function sharedRelease(twinId: string): ShellRelease {
  const { shell } = requireTwin(twinId);
  if (!shell) throw new Refusal(400, '团队壳尚未同步', { code: 'RELEASE_MISSING' });
  return assertShellRelease(asPublished(shell));
}

/** Without what the company's server adds, which the hash of a release doesn't know. */
export function asPublished({ createdBy: _by, createdAt: _at, ...release }: ShellRelease): ShellRelease {
  return release as ShellRelease;
}
