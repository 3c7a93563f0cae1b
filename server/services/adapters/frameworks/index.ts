import { CrewAIAdapter } from './crewaiAdapter.ts';
import type { AdapterOptions, AgentAdapter } from './types.ts';

export type {
  AdapterMessage,
  AdapterOptions,
  AgentAdapter,
  OutsideAcceptance,
  PushedMessage,
} from './types.ts';

type AdapterClass = new (options: AdapterOptions) => AgentAdapter;

/** All adapters by type in lower case. Those of outside frameworks are loaded when one is created. */
const ADAPTERS: Record<string, () => AdapterClass | Promise<AdapterClass>> = {
  openclaw: async () => (await import('./openclaw/index.ts')).OpenClawAdapter,
  hermes: async () => (await import('./hermesAdapter.ts')).HermesAdapter,
  deerflow: async () => (await import('./deerflowAdapter.ts')).DeerFlowAdapter,
  crewai: () => CrewAIAdapter,
};

/** The types that may be created; settings may name the others. */
const ENABLED_ADAPTER_TYPES = new Set(['crewai']);

export function isAdapterEnabled(type: unknown): boolean {
  return ENABLED_ADAPTER_TYPES.has(String(type ?? '').toLowerCase());
}

export async function createAdapter(type: string, options: AdapterOptions): Promise<AgentAdapter> {
  if (!isAdapterEnabled(type)) throw new Error(`Adapter type is disabled: ${type}`);
  const Adapter = await ADAPTERS[type.toLowerCase()]!();
  return new Adapter(options);
}
