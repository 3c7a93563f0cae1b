import type { RuntimeContext, ToolDefinition } from './types.ts';

export interface ToolSet {
  /** Whether the tool that a context has under this name came from here. */
  owns: (ctx: RuntimeContext, name: string) => boolean;
  /** Takes away the tools of the last time and registers these, so that they stand in the same order in every turn. */
  update: (ctx: RuntimeContext, tools: Map<string, ToolDefinition>) => void;
}

/**
 * The tools that one part of the runtime keeps on long-lived contexts. Their definitions are made anew before
 * every turn; what other parts have registered is left alone.
 */
export function createToolSet(): ToolSet {
  const registered = new WeakMap<RuntimeContext, Map<string, ToolDefinition>>();

  const owns: ToolSet['owns'] = (ctx, name) => {
    const own = registered.get(ctx)?.get(name);
    return own !== undefined && own === ctx.tools.registry.get(name);
  };
  return {
    owns,
    update(ctx, tools) {
      for (const name of registered.get(ctx)?.keys() ?? []) {
        if (owns(ctx, name)) ctx.tools.unregister(name);
      }
      for (const [name, definition] of tools) ctx.tools.register(name, definition);
      registered.set(ctx, tools);
    },
  };
}
