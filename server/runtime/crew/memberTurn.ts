import { nameOfFailure } from '../../shared/refusal.ts';
import { AGENT_MAX_ITERATIONS } from '../../shared/rules/limits.ts';
import { translateLlmError } from '../llm/index.ts';
import type { RuntimeContext } from '../session/types.ts';
import { modelFaultOf, runTurn } from '../turn/index.ts';
import type { TurnResult } from '../turn/types.ts';
import type { CrewOptions, CrewRosterEntry, MemberAnswer } from './types.ts';

interface Assignment {
  member: Pick<CrewRosterEntry, 'agentId' | 'name'>;
  /** What the turn is for; part of its session's id. */
  purpose: string;
  /** Set when the member takes part in the discussion, and so has to keep to its rules. */
  crewName?: string;
  /** Further instructions at the end of the system prompt. */
  briefing?: string;
  /** What the member gets to read, the newest last. */
  messages: string[];
}

/** Lets one member work over a session of its own. Whatever goes wrong becomes its answer's error. */
export async function runMemberTurn(
  ctx: RuntimeContext,
  options: CrewOptions,
  { member, purpose, crewName, briefing = '', messages }: Assignment,
): Promise<MemberAnswer> {
  const { agentId, name } = member;
  const { signal, proxyLease, subagents } = options;
  const sessionId = `${options.sessionId}#${purpose}#${Date.now()}`;
  const toolMeta = { ...options.toolMeta, speakerId: agentId, speakerName: name };
  try {
    options.prepareAgent(agentId);
    const toolNames = [...ctx.tools.registry.keys()];
    const systemPrompt = options.promptOf(member, { crewName, toolNames }) + briefing;
    ctx.sessions.append(sessionId, { type: 'system/message', content: systemPrompt });
    for (const content of messages) ctx.sessions.append(sessionId, { type: 'user/message', content });

    const llm = options.resolveLlm(agentId);
    const contextLimit = options.windowOf(agentId);
    const turn = {
      llm,
      contextLimit,
      maxIterations: AGENT_MAX_ITERATIONS,
      signal,
      proxyLease,
      toolMeta,
      subagents,
    };
    return readResult(await runTurn(ctx, sessionId, turn));
  } catch (failure) {
    const nothing = { text: '', steps: [], thinking: '', llmMs: 0, llmCalls: 0 };
    if (signal.aborted) return { ...nothing, interrupted: true };
    const { message: error } = failure as Error;
    return { ...nothing, interrupted: false, failure: { error, ...nameOfFailure(failure) } };
  } finally {
    ctx.sessions.reset(sessionId);
    // After an error or a cancel too, what is still on its way to the clients has to go out before the report.
    ctx.raise('agent/turn-finished', { sessionId, reason: 'finished', meta: toolMeta });
  }
}

function readResult(result: TurnResult): MemberAnswer {
  const { reason, content, partial, cause, trail: steps, thinking, llmMs, llmCalls } = result;
  const interrupted = reason === 'cancelled';
  const text = (interrupted ? partial : content) ?? '';
  return {
    text,
    interrupted,
    ...(reason !== 'cancelled' && reason !== 'error' && { end: modelFaultOf(result) }),
    ...(reason === 'error' && { failure: { error: translateLlmError(cause), ...nameOfFailure(cause) } }),
    steps,
    thinking,
    llmMs,
    llmCalls,
  };
}
