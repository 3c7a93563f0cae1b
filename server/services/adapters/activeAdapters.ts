import type { AgentAdapter } from './frameworks/index.ts';

/** The adapters that have connected at least once, by name; a disconnected one stays for its next connect. */
export const activeAdapters = new Map<string, AgentAdapter>();
