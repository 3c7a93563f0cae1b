import type {
  FileEntry,
  KnowledgeFinding,
  ServiceAnswer,
  WorkflowState,
} from '../../../server/shared/records/appBridge.ts';
import type { PageDocument } from '../../../server/shared/records/apps.ts';
import { PATIENT, type RequestOptions, request, url } from './request.ts';

const UPLOAD_MS = 10 * 60_000;

/** What the page has asked for; the backend checks it. */
type Args = Record<string, unknown>;

interface PageChat {
  status: 'running' | 'complete' | 'error' | 'cancelled';
  /** The agent's last words, or why there are none. */
  response?: string;
}

/** What the page of a mini app asks of the backend, until `signal` says that it is gone. */
export function appBridgeApi(appId: string, signal: AbortSignal) {
  const ask =
    <Result>(name: string, options?: RequestOptions) =>
    (args: Args) =>
      request<Result>('POST', `${url`/api/apps/${appId}/bridge/`}${name}`, args, { signal, ...options });
  const read = <Result>(path: string) =>
    request<Result>('GET', `${url`/api/apps/${appId}/bridge/`}${path}`, undefined, { signal });

  return {
    uiSchema: () => read<PageDocument>('ui-schema'),
    /** Answers once the agent has heard it. */
    chat: ask<{ taskId?: string }>('chat', PATIENT),
    chatState: (taskId: string) => read<PageChat>(url`chat/${taskId}`),
    runWorkflow: ask<{ runId: string | null }>('run-workflow', PATIENT),
    workflowStatus: (alias: unknown) =>
      read<WorkflowState>(`workflow-status${alias ? url`?workflow=${String(alias)}` : ''}`),
    files: ask<{ content?: string; entries?: FileEntry[] }>('fs'),
    writeFile: (path: unknown, file: Blob) =>
      request('POST', `${url`/api/apps/${appId}/bridge/fs-write`}${url`?path=${String(path ?? '')}`}`, file, {
        signal,
        timeoutMs: UPLOAD_MS,
      }),
    storage: ask<{ value?: unknown }>('storage'),
    knowledge: ask<{ results: KnowledgeFinding[] }>('knowledge'),
    /** The app's own service may be at work for a while. */
    runtime: ask<ServiceAnswer>('runtime', PATIENT),
  };
}

export type AppBridgeApi = ReturnType<typeof appBridgeApi>;
