// Jobs, the steps of their workflows, and what is kept of each run.

import type { AppMeta } from './apps.ts';
import type { Citation, KnowledgeSnapshot } from './nodeKnowledge.ts';

/** One row of `jobs`. */
export interface JobRow {
  id: string;
  title: string;
  /** Also the instruction of a job without steps. */
  description: string | null;
  /** A `recurring` job is also started by its schedule. */
  type: 'one-time' | 'recurring';
  /** `idle`, `in-progress` or `done`; clients may also set `todo` and `error`. */
  status: string;
  plandeck_id: string | null;
  /** Works on the steps that name nobody. */
  agent: string | null;
  created_at: string;
  /** `daily` or `weekly`; this and the two lists are null for a one-time job. */
  schedule_type: string | null;
  schedule_days: string | null;
  schedule_times: string | null;
  workflow_definition: string | null;
  crew_id: string | null;
  /** JSON of `AppMeta`. */
  app_meta: string | null;
}

/** A job as the API answers it: the columns and the same values under the names of the page. */
export interface Job extends JobRow {
  plandeckId: string | null;
  plandeck: string | null;
  agentId: string | null;
  crewId: string | null;
  appMeta: AppMeta | null;
  scheduleType: string | null;
  /** 0 is Sunday. */
  scheduleDays: number[];
  /** Local times, "HH:MM". */
  scheduleTimes: string[];
  lastExecution: Pick<ExecutionRow, 'id' | 'status' | 'started_at' | 'completed_at'> | null;
  stepCount: number;
}

/** `review` judges the work before it, `plandeck` carries out a whole card. */
export type StepType = 'task' | 'plandeck' | 'review';

/** One row of `job_steps`. */
export interface StepRow {
  id: string;
  job_id: string;
  step_order: number;
  step_type: string;
  title: string;
  description: string | null;
  agent: string | null;
  plandeck_id: string | null;
  /** `pending`, `in-progress`, `completed`, `skipped` or `error`; older rows may say `todo`. */
  status: string;
  created_at: string;
  /** The whole reply of the agent, or what the user noted in its place. */
  output: string | null;
  /** JSON of `StepRun[]`. */
  history: string | null;
  /** JSON of `Transitions`. */
  transitions: string | null;
  /** The step's name in the job's graph, or the business node that it runs on. */
  node_id: string | null;
}

/** Which step follows a review; each names it by id, by node or by its position, counted from 1. */
export interface Transitions {
  pass?: string;
  fail?: string;
}

/** What an earlier run left of a step. */
export interface StepRun {
  output: string;
  status: string;
  archivedAt: string;
}

/** A step as the API answers it. */
export interface JobStep extends Omit<StepRow, 'history'> {
  stepType: string;
  plandeckId: string | null;
  jobId: string;
  stepOrder: number;
  nodeId: string | null;
  createdAt: string;
  /** Oldest first. */
  history: StepRun[];
}

/** A step without what it has written in earlier runs, for lists. */
export type StepSummary = Omit<JobStep, 'history'> & { historyCount: number };

export type ExecutionStatus = 'running' | 'completed' | 'error' | 'cancelled';

/** One row of `job_executions`: a run of a job from its start to its end. */
export interface ExecutionRow {
  id: string;
  job_id: string;
  status: ExecutionStatus;
  started_at: string;
  completed_at: string | null;
  /** JSON of `StepSnapshot[]`. */
  steps_data: string | null;
  input_summary: string | null;
  /** JSON of `ExecutionContext`. */
  context_json: string | null;
  closeout_status: CloseoutStatus | null;
  closeout_message: string | null;
  /** The turn in which the returning agent takes the result over. */
  handoff_task_id: string | null;
  closed_at: string | null;
}

/** How far the result of a run has come on its way back to the agent who answers for the business node. */
export type CloseoutStatus = 'pending' | 'awaiting' | 'closed' | 'attention';

/** A run as the API answers it. */
export interface JobExecution extends ExecutionRow {
  context: ExecutionContext | null;
  stepsData: StepSnapshot[];
}

/** A run without what its steps have written, for lists. */
export type ExecutionSummary = Omit<ExecutionRow, 'steps_data' | 'context_json'>;

/** A step as it was when the run ended. */
export interface StepSnapshot {
  stepId: string;
  title: string;
  status: string;
  output: string | null;
  agent: string | null;
}

/** For what a run was started, and what became of it. */
export interface ExecutionContext extends LaunchContext {
  /** What the agents of a business node must know, as it was when the run began. */
  knowledge?: Partial<KnowledgeSnapshot>;
  executionError?: string;
  finalOutput?: string;
  /** What the user has added to steps that ran again, the oldest first, by step. */
  notes?: Record<string, StepNote[]>;
  /** When each step was first given to its agent, by id. */
  begunAt?: Record<string, string>;
  /** When the user had the work go on that an earlier run had begun. */
  resumedAt?: string;
  /** Present once the run has gone back to a step. */
  rework?: Rework;
  /** The run that went on where this one had ended. */
  replacedByExecutionId?: string;
  writeback?: { status: string; error: string | null };
  closeoutResponse?: string;
}

export interface StepNote {
  text: string;
  /** What the agent had said instead of finishing the step, if it said anything. */
  said: string;
}

/** How a run came to do steps again. */
export interface Rework {
  /** How often it has gone back to each step, by id. */
  returns: Record<string, number>;
  /** What a review has against the last work on a step, until that is done again. */
  objection?: { stepId: string; reason: string };
}

/** What a run was started with, beside the user's input; a retry keeps it. */
export interface LaunchContext {
  /** `{{key}}` stands for the value of that name. */
  vars?: Record<string, unknown>;
  /** The members of the object that the last step is to answer with. */
  outputFields?: string[];
  /** Those that have led to the run, the latest last: none of them is woken by it. */
  triggers?: string[];
  /** The crew whose member has started the run. */
  crewId?: string;
  /** The business node, and below the table row, that the run works for. */
  nodeId?: string;
  returnToAgentId?: string;
  tableId?: string;
  rowId?: string;
  batchId?: string;
  deferCloseoutUntilWriteback?: boolean;
  outputMapping?: unknown;
  /** What stood in the fields of the row that the run is made from, or fills in, when it began, */
  rowBefore?: Record<string, unknown>;
  /** and in those that it fills in, when its batch did. */
  rowAsked?: Record<string, unknown>;
  /** The last change of any row by then. */
  writesBefore?: { asked: number; begun: number };
  writebackActor?: string;
}

/** One row of `workflow_state`: where the newest run of a job stands. */
export interface WorkflowState {
  job_id: string;
  status: 'running' | 'completed' | 'error' | 'cancelled';
  /** The position of the step that is worked on, counted from 1; behind the last one, nothing is left to do. */
  current_step: number;
  /** That step, wherever it goes; null when there is none. */
  step_id: string | null;
  started_at: string | null;
  completed_at: string | null;
  /** Null in rows from before runs were kept. */
  execution_id: string | null;
}

/** One row of `tasks`: something that is tracked by hand beside a job. */
export interface Task {
  id: string;
  job_id: string;
  title: string;
  description: string | null;
  /** May carry the name of an adapter. */
  agent: string;
  status: string;
  step_index: number | null;
  created_at: string;
}

/** One row of `app_workflows`: a job that works inside a mini app, under a name that the app gives it. */
export interface AppWorkflow {
  app_job_id: string;
  workflow_job_id: string;
  alias: string;
  sort: number;
  /** The job that it was copied from; null when it came in a package. */
  source_job_id: string | null;
  created_at: string;
}

/** A look-up of knowledge during a run. */
export interface KnowledgeCall {
  id: string;
  executionId: string;
  /** `closeout`: the agent that takes the result over asked. */
  caller: string;
  dataRefId: string | null;
  query: string | null;
  status: string;
  error: string | null;
  sources: Citation[];
  createdAt: string;
}

/** The live events of jobs and their runs, by name. */
export interface JobEvents {
  job_created: {
    id: string;
    title: string;
    description: string | null;
    type: string;
    status: 'idle';
    crewId: string | null;
  };
  job_updated: { jobId: string; status?: string; definitionUpdated?: boolean };
  job_deleted: { id: string };
  /** `deleted` for a step that is gone; without a status the card of the step has changed. */
  step_updated: { stepId: string | null; jobId: string; status?: string; plandeckId?: string };
  task_created: { id: string; jobId: string; title: string; agent: string };
  task_updated: { taskId: string; status: string };
  task_deleted: { taskId: string };
  workflow_started: { jobId: string; currentStep: number; totalSteps: number };
  workflow_step_advanced: { jobId: string; currentStep: number; totalSteps: number };
  workflow_completed: { jobId: string };
  workflow_error: { jobId: string; error: string };
  /** A run that belongs to a business node. */
  map_execution_updated: {
    executionId: string;
    nodeId: string | null;
    status: ExecutionStatus;
    hasOutput?: boolean;
    closeoutStatus?: CloseoutStatus | null;
  };
  /** An outside agent framework has called back. */
  agent_callback: { type: string; jobId?: string; taskId?: string; agent: unknown; result: unknown };
}
