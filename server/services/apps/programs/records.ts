import type { Program } from '../../../shared/programs/program.ts';
import type { ComponentStatus, ErrorDetail, ProgramStatus } from '../../../shared/records/appPrograms.ts';
import type { AppProcess, AppRuntime, RuntimeAvailability } from '../../../shared/records/appRuntime.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import type { LogWriter } from '../logs/index.ts';
import type { NamedPort } from './launch/index.ts';

interface Failing {
  error: string | null;
  errorDetail: ErrorDetail | null;
}

/** A program that stays: a service or a worker. */
export interface Resident extends Failing {
  declaration: AppProcess;
  status: ComponentStatus['status'];
  /** How often it was started, */
  attempt: number;
  /** and how often of these because it had ended by itself. */
  restartCount: number;
  restartTimer?: NodeJS.Timeout;
  program: Program | null;
  /** Settles when its end was dealt with. */
  ended: Promise<void>;
  /** The workbench ends it. */
  isStopping: boolean;
  port?: NamedPort;
  writer: LogWriter | null;
}

/** Who needs the programs of an app. */
export interface Users {
  /** The pages that do, */
  clients: Set<string>;
  /** and whether somebody else wants them to run until he stops them. */
  isHeld: boolean;
}

/** One start of the programs of an app. It stays known until the next one takes its place. */
export interface Run extends Failing, Users {
  id: string;
  job: Job;
  runtime: AppRuntime;
  status: ProgramStatus['status'];
  begunAt: number;
  /** Whether a page has ever needed it. */
  wasLeased: boolean;
  startedAt: string | null;
  /** Settles when the start has ended, however. */
  start: Promise<unknown>;
  /** Aborted as soon as somebody ends it; `end` settles when that is done. */
  ending: AbortController;
  end: Promise<void> | null;
  /** What runs is no longer what the app declares. */
  needsRestart: boolean;
  residents: Map<string, Resident>;
  availability: RuntimeAvailability | null;
  sharedDataDir: string;
  resources: Map<string, string>;
  ports: Map<string, NamedPort>;
}

/** By the app. Only what this backend has started is here. */
export const runs = new Map<string, Run>();

export const isRequired = ({ primary }: AppRuntime, { id, required }: AppProcess): boolean =>
  required !== false || id === primary;

export const isEnding = ({ ending }: Run): boolean => ending.signal.aborted;

/** Whether anything of it may run. */
export const isActive = ({ status, residents }: Run): boolean =>
  ['starting', 'running', 'stopping'].includes(status) ||
  [...residents.values()].some(({ program }) => program && !program.hasEnded());
