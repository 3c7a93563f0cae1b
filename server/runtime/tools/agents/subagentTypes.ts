import type { CallContext, RuntimeContext } from '../../session/types.ts';

/** What an agent asks a temporary sub-agent to do. */
export interface SubagentSpec {
  name: string;
  role: string;
  goal: string;
  /** Everything the sub-agent gets to know of its task. */
  taskDescription: string;
  backstory?: string;
}

/** A sub-agent to be run, with what it takes over from the turn that asks for it. */
export interface SubagentRun
  extends Pick<CallContext, 'llm' | 'contextLimit' | 'signal' | 'toolMeta' | 'proxyLease'> {
  parentAgentId: string;
  parentCtx: RuntimeContext;
  spec: SubagentSpec;
}

export type SubagentStatus = 'running' | 'completed' | 'failed' | 'cancelled';

export interface SubagentState {
  id: string;
  status: SubagentStatus | 'not_found';
  note?: string;
}

/** What the tools of an agent need to work with sub-agents. */
export interface SubagentService {
  /** Waits for the sub-agent's end and answers with its result. */
  runSync: (run: SubagentRun) => Promise<string>;
  /** Lets it work in the background. */
  start: (
    run: SubagentRun,
    options: { autoDeliver: boolean },
  ) => { success: true; id: string } | { success: false; error: string };
  wait: (
    parentAgentId: string,
    ids: string[],
    options: { timeoutSeconds: number; signal?: AbortSignal },
  ) => Promise<SubagentState[]>;
}
