/*
 * Lets tests call the built-in tools of an agent without running a turn. agentTools() registers
 * the tools in a runtime context and hands out calls that go through callTool(), which makes up
 * the context that a turn would supply. The two differ on failure: the call from agentTools()
 * answers known failures as text, while callTool() itself rejects.
 */
import { createRuntime } from '../server/runtime/session/runtimeContext.ts';
import { ToolFailure } from '../server/runtime/session/toolRegistry.ts';
import type { CallContext, RuntimeContext } from '../server/runtime/session/types.ts';
import { ToolRefusal } from '../server/runtime/tools/definition.ts';
import { offerServices, registerBuiltinTools } from '../server/runtime/tools/index.ts';
import type { KnowledgeScope } from '../server/runtime/tools/map/types.ts';
import { DEFAULT_CONTEXT_LIMIT, MAX_RESULT_TOKENS } from '../server/runtime/window/tokens.ts';
import { toolServices } from '../server/services/toolServices.ts';
import type { AgentPersona } from '../server/shared/records/runtime.ts';

offerServices(toolServices);

/** The built-in tools of an agent, as its turn would have them. */
export function agentTools(
  persona: Partial<AgentPersona> | null = null,
  ctx = createRuntime(),
  scope: KnowledgeScope | null = null,
) {
  // Null stays null, for no persona at all; a partial one gets empty texts for what it leaves out.
  const agent = persona && { backstory: '', experience: '', ...persona };
  registerBuiltinTools(ctx, { agentId: 'a1', agent, scope });
  return {
    ctx,
    names: () => [...ctx.tools.registry.keys()],
    /** Answers what the model would read, also of a failure. */
    call: (name: string, args: object = {}, call: Partial<CallContext> = {}) =>
      callTool(ctx, name, args, call).catch(error => {
        if (error instanceof ToolFailure) return error.message;
        if (error instanceof ToolRefusal) return `Error: ${error.message}`;
        // Any other error is passed on, so that it fails the test instead of looking like an
        // answer.
        throw error;
      }),
  };
}

/** Calls a tool outside of any turn. */
export async function callTool(
  ctx: RuntimeContext,
  name: string,
  args: object = {},
  call: Partial<CallContext> = {},
): Promise<string> {
  const room = { contextLimit: DEFAULT_CONTEXT_LIMIT, resultTokens: MAX_RESULT_TOKENS };
  // The members of call come last, so a test can replace any default, including the limits.
  const context = {
    runtimeCtx: ctx,
    exchange: { id: 'call', message: Symbol('answer') },
    hasInView: () => true,
    sessionId: 's',
    step: 1,
    spawnDepth: 0,
    proxyLease: null,
    ...room,
    ...call,
  };
  // A shallow copy, so members that readArguments sets or removes don't change the caller's
  // object.
  const written = { ...args };
  // Without such a tool, or without a reader of its own, the arguments go on as written.
  const understood = ctx.tools.registry.get(name)?.readArguments?.(written) ?? written;
  return (await ctx.tools.call(name, understood, context as CallContext)) as string;
}
