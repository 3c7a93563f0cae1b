import type { AppContainer } from '../../../server/shared/records/appAuthoring.ts';
import type { ProgramStatus } from '../../../server/shared/records/appPrograms.ts';
import type { VerificationResult } from '../../../server/shared/records/apps.ts';
import { PATIENT, request, url } from './request.ts';

interface Saved {
  authoringRevision: string;
}

export interface LogEntry {
  componentId: string;
  stream: string;
  text: string;
}

/** Mini apps as their authors see them. Saving one, and trying it out, may take minutes. */
export const appAuthoringApi = {
  getAppContainer: (id: string) => request<AppContainer>('GET', url`/api/apps/${id}/container`),
  /** What the programs of apps run on here. */
  getAppPlatform: () => request<{ platform: string }>('GET', '/api/apps/meta/runtime-platform'),
  saveAppContainer: (id: string, payload: object) =>
    request<Saved>('PUT', url`/api/apps/${id}/container`, payload, PATIENT),
  createApp: (payload: object) => request<Saved & { id: string }>('POST', '/api/apps', payload, PATIENT),

  // Each of these is saved at once.
  attachAppWorkflow: (id: string, jobId: string, expectedRevision: string) =>
    request<Saved>('POST', url`/api/apps/${id}/workflows`, { jobId, expectedRevision }),
  detachAppWorkflow: (id: string, alias: string, expectedRevision: string) =>
    request<Saved>('DELETE', url`/api/apps/${id}/workflows/${alias}`, { expectedRevision }),
  syncAppWorkflow: (id: string, alias: string, expectedRevision: string) =>
    request<Saved>('POST', url`/api/apps/${id}/workflows/${alias}/sync`, { expectedRevision }),

  /** `uiEvidence` is what the canvas has reported of the page as it was saved with this revision. */
  verifyApp: (id: string, uiEvidence?: object, uiRevision?: string) =>
    request<{ verification: VerificationResult }>(
      'POST',
      url`/api/apps/${id}/verify`,
      { uiEvidence, uiRevision },
      PATIENT,
    ),
  /** What was found out about it, and whether that still holds; null before the first time. */
  getAppProof: async (id: string) =>
    (await request<{ verification: VerificationResult | null }>('GET', url`/api/apps/${id}/runtime`))
      .verification,
  restartAppRuntime: (id: string) =>
    request<{ runtime: ProgramStatus }>('POST', url`/api/apps/${id}/runtime/restart`, {}, PATIENT),
  getAppLogs: (id: string, componentId: string) =>
    request<{ entries: LogEntry[] }>(
      'GET',
      url`/api/apps/${id}/runtime/logs?attempts=true&limit=200` +
        (componentId ? url`&componentId=${componentId}` : ''),
    ),
};
