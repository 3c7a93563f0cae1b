import { CrewAIAdapter } from './crewaiAdapter.ts';
import type { AdapterOptions, AgentAdapter } from './types.ts';

export type { AdapterMessage, AdapterOptions, AgentAdapter, PairingReport, PushedMessage } from './types.ts';

/** The adapters that may be created, by type in lower case. Settings may name further, disabled types. */
const ENABLED_ADAPTERS = new Map<string, new (options: AdapterOptions) => AgentAdapter>([
  ['crewai', CrewAIAdapter],
]);

export function isAdapterEnabled(type: unknown): boolean {
  return ENABLED_ADAPTERS.has(String(type ?? '').toLowerCase());
}

export function createAdapter(type: string, options: AdapterOptions): AgentAdapter {
  const Adapter = ENABLED_ADAPTERS.get(String(type ?? '').toLowerCase());
  if (!Adapter) throw new Error(`Adapter type is disabled: ${type}`);
  return new Adapter(options);
}
