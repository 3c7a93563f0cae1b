/*
 * Compares the release that a twin has now with another from the company's list, then adds the
 * obstacles that depend on this client: its version and its unsent changes. The twin is synced
 * first, because the records and the current release are both read from the local replica.
 */
import type { UpgradePreview } from '../../../shared/records/twinShell.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { previewShellUpgrade, versionAtLeast } from '../../../shared/twinProtocol/index.ts';
import { CLIENT_VERSION } from '../../company/index.ts';
import { outbox, requireTwin, syncTwin } from '../twinReplica/index.ts';
import { listReleases } from './publish.ts';
import { asPublished, sharedRelease } from './sharedRelease.ts';

type Preview = UpgradePreview & { minimumClientVersion: string | null; clientVersion: string };

/** What another release would change in a shared business, and what stands in its way, on this device too. */
export async function previewUpgrade(twinId: string, releaseId: string): Promise<Preview> {
  await syncTwin(twinId);
  const { records } = requireTwin(twinId);
  const { releases = [] } = await listReleases(twinId);
  const target = releases.find(release => release.releaseId === releaseId);
  if (!target) throw new Refusal(409, '目标壳版本不存在', { code: 'RELEASE_UNKNOWN' });

  const preview = previewShellUpgrade(sharedRelease(twinId), asPublished(target), records.toProjection());
  // The release's own minimum goes before that of its definition; null means that any client will
  // do.
  const required = (target.minimumClientVersion ?? target.definition.minimumClientVersion ?? null) as
    | string
    | null;
  const issues = [...preview.issues];
  // A null from `versionAtLeast` blocks like false, but gets a code of its own.
  const isNewEnough = required === null || versionAtLeast(CLIENT_VERSION, required);
  if (!isNewEnough) {
    const code = isNewEnough === null ? 'INVALID_CLIENT_REQUIREMENT' : 'CLIENT_UPGRADE_REQUIRED';
    issues.push({ code, required, actual: CLIENT_VERSION, blocking: true });
  }
  if (outbox(twinId).length > 0) issues.push({ code: 'OUTBOX_RESOLUTION_REQUIRED', blocking: true });
  // Judged after the local issues are added, and spread last below, so it replaces the preview's
  // own verdict.
  const compatible = !issues.some(({ blocking }) => blocking);
  return { ...preview, issues, compatible, minimumClientVersion: required, clientVersion: CLIENT_VERSION };
}
