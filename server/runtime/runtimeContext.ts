/*
 * Builds a runtime context around one container, which the sessions and the tool registry receive
 * as well, so that events raised by a session reach listeners added through the context.
 */
import { createContainer } from './container.ts';
import { type FileToolsOptions, fileToolsPlugin } from './fileTools.ts';
import { createSessions, type SessionOptions } from './sessionLog.ts';
import { createToolRegistry } from './toolRegistry.ts';
import type { RuntimeContext } from './types.ts';

interface RuntimeOptions {
  sessions?: SessionOptions;
  /** Adds file tools that keep to one folder. */
  fileTools?: FileToolsOptions;
}

export function createRuntime(options: RuntimeOptions = {}): RuntimeContext {
  const container = createContainer();
  const ctx: RuntimeContext = {
    ...container,
    sessions: createSessions(container, options.sessions),
    tools: createToolRegistry(container),
  };
  // Comes last, since the plugin takes the finished context.
  if (options.fileTools) fileToolsPlugin(ctx, options.fileTools);
  return ctx;
}
