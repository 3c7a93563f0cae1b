import { createRuntime } from '../../../runtime/session/runtimeContext.ts';
import type { RuntimeContext } from '../../../runtime/session/types.ts';
import { bridgeStreaming } from '../streaming/bridge.ts';
import { bridgeToolProgress } from '../streaming/toolProgress.ts';

const runtimes = new Map<string, RuntimeContext>();

/** The runtime context of an agent or a crew; its tools and listeners outlive the single turn. */
export function runtimeOf(ownerId: string): RuntimeContext {
  let ctx = runtimes.get(ownerId);
  if (!ctx) {
    ctx = createRuntime();
    bridgeToolProgress(ctx);
    bridgeStreaming(ctx);
    runtimes.set(ownerId, ctx);
  }
  return ctx;
}
