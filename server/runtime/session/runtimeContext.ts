import { createContainer } from './container.ts';
import { createSessions, type SessionOptions } from './log.ts';
import { createToolRegistry } from './toolRegistry.ts';
import type { RuntimeContext } from './types.ts';

interface RuntimeOptions {
  sessions?: SessionOptions;
}

export function createRuntime(options: RuntimeOptions = {}): RuntimeContext {
  const container = createContainer();
  const ctx: RuntimeContext = {
    ...container,
    sessions: createSessions(container, options.sessions),
    tools: createToolRegistry(container),
  };
  return ctx;
}
