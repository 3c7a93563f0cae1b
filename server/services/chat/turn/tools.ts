import type { ContextScope, RuntimeContext } from '../../../runtime/types.ts';

export interface TurnToolOptions {
  agentId: string;
  /** The stored conversation that the agent may search; null for turns that belong to none. */
  scope: ContextScope | null;
  /** Tokens that one answer from the conversation may take. */
  tokenBudget: number;
}

/** Brings the tools of an agent's context up to date before a turn; every family of tools has its line here. */
export async function registerTurnTools(_ctx: RuntimeContext, _options: TurnToolOptions): Promise<void> {}
