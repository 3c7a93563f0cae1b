import { messageOf } from '../../../shared/messageOf.ts';
import type { ShellRelease } from '../../../shared/records/twinShell.ts';
import { askCompany } from '../companyRequest.ts';
import { identity } from '../identity.ts';
import { refreshTwins, requireTwin } from '../twinReplica/index.ts';

type Answer = Record<string, unknown> & { release?: ShellRelease };

const releasesOf = (twinId: string) => `/api/twins/${encodeURIComponent(twinId)}/releases`;

/** The newest last. */
export const listReleases = (twinId: string) =>
  askCompany<Record<string, unknown> & { releases?: ShellRelease[] }>(identity(), 'GET', releasesOf(twinId));

export const publishRelease = (twinId: string, release: unknown, audience?: unknown) =>
  askCompany<Answer>(identity(), 'POST', releasesOf(twinId), { release, ...(audience ? { audience } : {}) });

export interface PublishOptions {
  /** A business that is shared already and gets a new release. */
  twinId?: string;
  name?: string;
  audience?: unknown;
  /** The rest is for who builds the release. */
  [option: string]: unknown;
}

type BuildShell = (businessId: string, options: Record<string, unknown>) => { release: ShellRelease };

/** Shares one of the user's businesses, which itself stays as it is; none of its rows is shared. */
export async function publishLocal(
  businessId: string,
  { twinId, name, audience, ...options }: PublishOptions,
  buildLocalShell: BuildShell,
) {
  const line = twinId && { shellId: requireTwin(twinId).shellId };
  const { release } = buildLocalShell(businessId, { ...options, ...line });
  const answer = twinId
    ? await publishRelease(twinId, release, audience)
    : await askCompany<Answer>(identity(), 'POST', '/api/twins', {
        name: name || release.definition.businesses?.[0]?.name,
        shell: release,
        ...(audience ? { audience } : {}),
      });
  // The company has it; the business shows here as soon as the list can be read.
  await refreshTwins().catch(error => console.warn('[Twins] The list could not be read:', messageOf(error)));
  return {
    ...answer,
    release: answer.release ?? release,
    sourceBusinessId: businessId,
    sourceRemainsIndependent: true,
    productionFactsCopied: false,
  };
}
