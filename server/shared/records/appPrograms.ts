// The programs of mini apps while they run.

import type { AppProcess, RuntimeAvailability } from './appRuntime.ts';

/** How the programs of an app are. */
export interface ProgramStatus {
  appId: string;
  /** Whether the app has any. */
  applicable: boolean;
  /** They don't start before the user does so. */
  awaitsUser?: true;
  status: 'not_applicable' | 'stopped' | 'starting' | 'running' | 'stopping' | 'error';
  /** Names this start of them, in the logs too. */
  runId: string | null;
  /** The program that answers for the app, */
  primary: string | null;
  /** and where it does so while it runs. */
  baseUrl: string | null;
  /** The page that it serves. */
  entryUrl: string | null;
  error: string | null;
  errorDetail: ErrorDetail | null;
  startedAt: string | null;
  platforms: string[];
  availability: RuntimeAvailability | null;
  components: ComponentStatus[];
}

export interface ComponentStatus extends Pick<AppProcess, 'id' | 'kind' | 'profile'> {
  required: boolean;
  status: 'available' | 'stopped' | 'starting' | 'running' | 'restarting' | 'error';
  attempt: number;
  restartCount: number;
  port: number | null;
  baseUrl: string | null;
  error: string | null;
  errorDetail: ErrorDetail | null;
  /** How many lines it has printed. */
  logCursor: number;
}

export interface ErrorDetail {
  /** The page has words of its own for it. */
  code: string;
  message: string;
  componentId?: string;
  runId?: string;
  attempt?: number;
  /** Whether it may work when it is tried again. */
  retryable: boolean;
  /** How many lines the program had printed. */
  logCursor?: number;
  details?: unknown;
}
