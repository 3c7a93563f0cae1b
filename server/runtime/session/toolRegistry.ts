import type { Container } from './container.ts';
import type { ApprovalGate, Disposer, ToolDefinition, ToolRegistry } from './types.ts';

/** Thrown instead of running a tool that a `tool/approve` listener has refused. */
export class ToolBlockedError extends Error {
  override name = 'ToolBlockedError';
}

/** Thrown by a tool that reports a failure in its own words, which are then the result as they stand. */
export class ToolFailure extends Error {
  override name = 'ToolFailure';
}

/** Fails when a `tool/approve` listener of the context refuses the call. */
export async function askApproval(
  context: Pick<Container, 'approve'>,
  ...[name, args, call]: Parameters<ApprovalGate>
): Promise<void> {
  const verdict = await context.approve(name, args, call);
  if (verdict) throw new ToolBlockedError(verdict.reason || `工具 ${name} 被拦截`);
}

export function createToolRegistry(context: Pick<Container, 'approve' | 'effect'>): ToolRegistry {
  const registry = new Map<string, ToolDefinition>();
  const removals = new Map<string, Disposer>();

  return {
    registry,
    register: (name, definition) => {
      registry.set(name, definition);
      // The tools of a long-lived context are registered anew before every turn: one removal a name is enough.
      if (removals.has(name)) return;
      const remove = context.effect(() => () => {
        registry.delete(name);
        removals.delete(name);
      });
      removals.set(name, remove);
    },
    unregister: name => removals.get(name)?.(),
    has: name => registry.has(name),
    schemas: () =>
      Array.from(registry, ([name, { description, parameters }]) => ({
        type: 'function',
        function: { name, description, parameters },
      })),
    call: async (name, args, call) => {
      const tool = registry.get(name);
      if (!tool) throw new Error(`未知工具: ${name}`);
      await askApproval(context, name, args, call);
      return tool.execute(args, call);
    },
  };
}
