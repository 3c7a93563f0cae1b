import type { WorkflowState } from '../../../server/shared/records/appBridge.ts';
import type { AppScan, ImportResult, PreparedImport } from '../../../server/shared/records/appPackages.ts';
import type { EffectiveGrants } from '../../../server/shared/records/appPermissions.ts';
import type { ProgramStatus } from '../../../server/shared/records/appPrograms.ts';
import type {
  AppInput,
  AppRecord,
  AppRun,
  PageStatus,
  PublishTexts,
} from '../../../server/shared/records/apps.ts';
import type { PermissionMode } from '../../../server/shared/records/config.ts';
import type { HealthReport } from '../../../server/shared/records/health.ts';
import { downloadPackage, uploadFiles } from './files.ts';
import { PATIENT, request, url } from './request.ts';

/** How a job presents itself as an app. */
export interface PublishFields extends PublishTexts {
  title: string;
  inputs: AppInput[];
}

/** What a run is started with; at a node of the business map, an agent there can take its result over. */
export interface RunWish {
  inputs: Record<string, string>;
  workflow?: string;
  nodeId?: string;
  returnToAgentId?: string;
}

/** What a web page may do, as the user has chosen it. */
export interface WebPermission {
  id: string;
  group: string;
  declared: boolean;
  mode: PermissionMode;
}

/** All permissions of web pages, and what the app may do with them. */
interface WebPermissions {
  permissions: WebPermission[];
  granted: EffectiveGrants;
  /** The folders and addresses of its outside resources, by their ids; empty where nobody has said it. */
  places: Record<string, string>;
}

interface PageReport {
  reqId: string;
  ok: boolean;
  result: object | null;
  error: string | null;
  errorCode?: string;
}

/** The programs of an app have two minutes to get ready. */
const START_MS = 150_000;

/** Which of the workflows: an empty name means the first. */
const ofWorkflow = (alias: string) => (alias ? url`?workflow=${alias}` : '');

/** Mini apps as their users see them. */
export const appsApi = {
  getApps: () => request<{ apps?: AppRecord[] }>('GET', '/api/apps'),
  getApp: (id: string) => request<{ app: AppRecord }>('GET', url`/api/apps/${id}`),
  deleteApp: (id: string) => request('DELETE', url`/api/apps/${id}`),
  publishApp: (jobId: string, fields: PublishFields | { published: false }) =>
    request('PUT', url`/api/apps/${jobId}/publish`, fields),
  setAppSchedule: (id: string, paused: boolean) =>
    request<{ paused: boolean }>('PUT', url`/api/apps/${id}/schedule`, { paused }),
  /** Answers what the app may do from now on. */
  allowApp: (id: string, grant: unknown) =>
    request<{ granted: EffectiveGrants }>('PUT', url`/api/apps/${id}/permissions`, { grant }),

  getAppWebPermissions: (id: string) =>
    request<WebPermissions>('GET', url`/api/apps/${id}/browser/permissions`),
  setAppWebPermission: (id: string, permission: string, mode: PermissionMode) =>
    request<WebPermissions>('PUT', url`/api/apps/${id}/browser/permissions`, { permission, mode }),

  // Packing, unpacking and trying out may take minutes.
  exportAppScan: (id: string) =>
    request<AppScan>('GET', url`/api/apps/${id}/export/scan`, undefined, PATIENT),
  exportApp: (id: string, decisions: object) =>
    downloadPackage(url`/api/apps/${id}/export`, 'app.vnxapp', decisions),
  importApp: (file: File, onPercent: (percent: number) => void) =>
    uploadFiles<PreparedImport>('/api/apps/import', [file], onPercent),
  importAppConfirm: (tmpDir: string, choices: object) =>
    request<ImportResult>('POST', '/api/apps/import/confirm', { tmpDir, choices }, PATIENT),

  /** Answers once an agent has its work. */
  runApp: (id: string, wish: RunWish) =>
    request<{ runId: string | null }>('POST', url`/api/apps/${id}/run`, wish, PATIENT),
  listAppRuns: (id: string, alias: string) =>
    request<{ runs?: AppRun[] }>('GET', url`/api/apps/${id}/runs` + ofWorkflow(alias)),
  getAppRun: (id: string, runId: string, alias: string) =>
    request<WorkflowState>('GET', url`/api/apps/${id}/runs/${runId}` + ofWorkflow(alias)),
  /** With the jobs that run them. */
  getAppWorkflows: (id: string) =>
    request<{ workflows: { alias: string; jobId: string }[] }>('GET', url`/api/apps/${id}/workflows`),

  /** Tells an agent who has asked for the app whether it is open, and what its page is like. */
  appOpenReady: (
    id: string,
    report: { openId: string; ok: boolean; error?: string; page?: Partial<PageStatus> },
  ) => request('POST', url`/api/apps/${id}/open/ready`, report),
  /** How many pages of the workbench are open, in all windows and on all devices. */
  countPages: async () => (await request<HealthReport>('GET', '/health/detailed')).components.sse.clients,
  /** What became of an agent's wish. */
  appBrowserRespond: (id: string, report: PageReport) =>
    request('POST', url`/api/apps/${id}/browser/respond`, report),
  /** Into the folder of the app; the content as base64. */
  writeAppFile: (id: string, path: string, content: string) =>
    request('POST', url`/api/apps/${id}/bridge/fs`, { op: 'write', path, content, encoding: 'base64' }),
  /** They run for as long as `clientId` needs them. `isAsked`: the user starts them, who may have wanted to be asked. */
  ensureAppRuntime: (id: string, clientId: string, isAsked: boolean) =>
    request<{ runtime: ProgramStatus }>(
      'POST',
      url`/api/apps/${id}/runtime/ensure`,
      { clientId, isAsked },
      { timeoutMs: START_MS },
    ),
  releaseAppRuntime: (id: string, clientId: string) =>
    request('POST', url`/api/apps/${id}/runtime/release`, { clientId }, { keepalive: true }),
};
