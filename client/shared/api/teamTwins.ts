import type { SharedFile } from '../../../server/shared/records/tables.ts';
import type {
  CapabilityBinding,
  OutboxStatus,
  SentFact,
  TeamTwinsStatus,
} from '../../../server/shared/records/twinReplica.ts';
import type { ShellRelease, UpgradePreview } from '../../../server/shared/records/twinShell.ts';
import type {
  TwinClaim,
  TwinFact,
  TwinRequest,
  TwinResponsibility,
} from '../../../server/shared/records/twins.ts';
import { fromCompany } from './fromCompany.ts';
import { PATIENT, request, url } from './request.ts';

/** A change that the company has not handed out yet. */
export interface OutboxEntry {
  factId: string;
  fact: TwinFact;
  status: OutboxStatus;
  /** The code of the rule that it breaks. */
  error: string | null;
  /** The fields in which a colleague was faster; the rest goes out once these are given up. */
  lateFields?: string[] | null;
  /** The member may only read there. */
  isForbidden?: boolean;
}

export type Release = ShellRelease & { createdAt?: string };
export type ListedRequest = TwinRequest & {
  rowId: string;
  claim: TwinClaim | null;
  /** Null where this device has only heard of it later. */
  requestedAt: string | null;
  /** Nothing comes of it any more. */
  isRowGone?: true;
};

interface Work {
  requests: ListedRequest[];
  responsibilities: TwinResponsibility[];
  /** The company's time: claims run out by it, and this device's clock may be wrong. */
  now: string;
}

interface Bindings {
  bindings: CapabilityBinding[];
}

/** The businesses that the company's team shares. */
export const teamTwinsApi = {
  getTeamTwins: () => request<TeamTwinsStatus>('GET', '/api/team-twins'),
  /** Of all businesses when none is named; then those that were closed may come back. */
  syncTeamTwins: (twinId?: string) =>
    fromCompany(request<TeamTwinsStatus>('POST', '/api/team-twins/sync', { twinId })),
  /** The company is asked for them; each comes with all that it defines. */
  getTeamTwinReleases: (id: string) =>
    fromCompany(request<{ releases?: Release[] }>('GET', url`/api/team-twins/${id}/releases`)),
  getTeamTwinUpgradePreview: (id: string, releaseId: string) =>
    fromCompany(
      request<{ preview: UpgradePreview }>('GET', url`/api/team-twins/${id}/upgrade-preview/${releaseId}`),
    ),

  getTeamTwinExecutions: (id: string) => request<Work>('GET', url`/api/team-twins/${id}/executions`),
  requestTeamTwinExecution: (
    id: string,
    work: Pick<ListedRequest, 'rowId' | 'capabilityKey' | 'actionKey' | 'input' | 'idempotent'>,
  ) =>
    fromCompany(
      request<Pick<SentFact, 'syncStatus' | 'error' | 'isForbidden'> & { requestId: string }>(
        'POST',
        url`/api/team-twins/${id}/executions`,
        work,
      ),
    ),
  /** Answers at the end of the work, which may take hours; `signal` ends the waiting alone. */
  runTeamTwinExecution: (id: string, requestId: string, signal: AbortSignal) =>
    fromCompany(
      request<{ success: boolean; error?: string }>(
        'POST',
        url`/api/team-twins/${id}/executions/${requestId}/run`,
        {},
        { ...PATIENT, signal },
      ),
    ),
  cancelTeamTwinExecution: (id: string, requestId: string) =>
    fromCompany(request('POST', url`/api/team-twins/${id}/executions/${requestId}/cancel`, {})),
  assignTeamTwinResponsibility: (id: string, capabilityKey: string, memberId: string, instanceId: string) =>
    fromCompany(
      request<SentFact>('PUT', url`/api/team-twins/${id}/responsibilities/${capabilityKey}`, {
        memberId,
        instanceId,
      }),
    ),

  /** The company keeps the file for all; it may have 25 MB. */
  shareTeamFile: (id: string, file: { filePath: string; name: string }) =>
    fromCompany(request<{ artifact: SharedFile }>('POST', url`/api/team-twins/${id}/artifacts`, file)),
  teamFileUrl: (id: string, artifactId: string) => url`/api/team-twins/${id}/artifacts/${artifactId}/content`,

  getTeamTwinOutbox: (id: string) =>
    request<{ items: OutboxEntry[] }>('GET', url`/api/team-twins/${id}/outbox`),
  discardTeamTwinConflict: (id: string, factId: string) =>
    fromCompany(request<TeamTwinsStatus>('DELETE', url`/api/team-twins/${id}/outbox/${factId}`)),

  getTeamTwinBindings: (id: string) => request<Bindings>('GET', url`/api/team-twins/${id}/bindings`),
  bindTeamTwinCapability: (
    id: string,
    capabilityKey: string,
    target: Pick<CapabilityBinding, 'itemId'> & { itemType: string },
  ) => fromCompany(request<Bindings>('PUT', url`/api/team-twins/${id}/bindings/${capabilityKey}`, target)),
  unbindTeamTwinCapability: (id: string, capabilityKey: string) =>
    fromCompany(request<Bindings>('DELETE', url`/api/team-twins/${id}/bindings/${capabilityKey}`)),
};
