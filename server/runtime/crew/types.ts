import type { CrewFailure, CrewStep, ReplyEnd, ToolStep } from '../../shared/records/chat.ts';
import type { CrewDefinition, SpeakMode } from '../../shared/records/runtime.ts';
import type { LlmCall } from '../llm/types.ts';
import type { GatewayLease } from '../llmProxy/index.ts';
import type { TurnMeta } from '../session/types.ts';
import type { TurnSubagents } from '../turn/types.ts';

/** A member of a crew as the others know it. */
export interface CrewRosterEntry {
  agentId: string;
  name: string;
  role: string;
  goal: string;
  speakMode: SpeakMode;
  isManager: boolean;
}

/** How the manager ends a discussion: a plan in words, the same as a block that becomes a workflow, or a summary. */
export type ConvergenceMode = 'plan' | 'plan-final' | 'summary';

/** What every procedure of a crew works with, for the length of one run. */
export interface CrewOptions {
  crew: CrewDefinition;
  roster: CrewRosterEntry[];
  /** The session that holds the discussion. */
  sessionId: string;
  hooks: CrewHooks;
  signal: AbortSignal;
  /** Gives the crew's context the tools of the member who is next. */
  prepareAgent: (agentId: string) => void;
  /** The system prompt of a member's turn; `crewName` is given when it takes part in the discussion. */
  promptOf: (
    member: Pick<CrewRosterEntry, 'agentId' | 'name'>,
    turn: { crewName?: string; toolNames: string[] },
  ) => string;
  resolveLlm: (agentId: string) => LlmCall;
  /** The size of the window in tokens that a member's turns may fill. */
  windowOf: (agentId: string) => number;
  proxyLease: GatewayLease | null;
  toolMeta: TurnMeta;
  subagents: TurnSubagents;
}

/** How a crew tells what happens. */
export interface CrewHooks {
  onStatus: (agentId: string, status: 'busy' | 'idle') => void;
  onAgentStart: (member: CrewRosterEntry) => void;
  onAgentReply: (member: CrewRosterEntry, answer: MemberAnswer) => void;
  onStepStart: (step: TaskStep) => void;
  onStepCompleted: (step: TaskStep, answer: MemberAnswer) => void;
  onStepFailed: (step: TaskStep, failure: CrewFailure) => void;
}

/** One of the crew's tasks on its way. */
export type TaskStep = Required<
  Pick<CrewStep, 'agentId' | 'agentName' | 'stepIndex' | 'stepTotal' | 'stepTitle' | 'taskDescription'>
>;

/** What came of a member's turn. */
export interface MemberAnswer {
  /** After an interruption what had been written until then; empty after an error. */
  text: string;
  interrupted: boolean;
  /** Why it isn't whole, although the model has ended it. */
  end?: ReplyEnd;
  /** Why there is no answer. */
  failure?: CrewFailure;
  steps: ToolStep[];
  thinking: string;
  llmMs: number;
  llmCalls: number;
}
