import { createRuntime } from '../../../runtime/runtimeContext.ts';
import type { RuntimeContext } from '../../../runtime/types.ts';
import { bridgeStreaming } from '../streaming/bridge.ts';
import { bridgeToolProgress } from '../streaming/toolProgress.ts';

const runtimes = new Map<string, RuntimeContext>();

/** The runtime context of an agent; its tools and listeners outlive the single turn. */
export function runtimeOf(agentId: string): RuntimeContext {
  let ctx = runtimes.get(agentId);
  if (!ctx) {
    ctx = createRuntime();
    bridgeToolProgress(ctx);
    bridgeStreaming(ctx);
    runtimes.set(agentId, ctx);
  }
  return ctx;
}
