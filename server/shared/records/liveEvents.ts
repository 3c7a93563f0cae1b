import type { AppEvents } from './apps.ts';
import type { BrowserEvents } from './browser.ts';
import type { ChatEvents } from './chat.ts';
import type { AdapterEntry } from './config.ts';
import type { ConnectorEvents } from './connectors.ts';
import type { DocEvents } from './docs.ts';
import type { HookEvents } from './hooks.ts';
import type { JobEvents } from './jobs.ts';
import type { LibraryEvents } from './libraries.ts';
import type { MailEvents } from './mail.ts';
import type { MapEvents } from './map.ts';
import type { PlandeckEvents } from './plandecks.ts';
import type { CrewDefinition, McpServerEntry, McpServerState } from './runtime.ts';
import type { TableEvents } from './tables.ts';
import type { TwinEvents } from './twinReplica.ts';

/** Every live event by name, with the data that it carries; each area describes its own. */
export interface LiveEvents
  extends SystemEvents,
    SettingsEvents,
    ChatEvents,
    JobEvents,
    PlandeckEvents,
    HookEvents,
    DocEvents,
    LibraryEvents,
    AppEvents,
    BrowserEvents,
    MailEvents,
    ConnectorEvents,
    MapEvents,
    TableEvents,
    TwinEvents {}

export type LiveEventName = keyof LiveEvents;

interface SystemEvents {
  system_ready: { timestamp: string };
  /** An outside agent framework tells more than these members. */
  adapter_pairing_required: { name: string; deviceId?: string; [member: string]: unknown };
  adapter_pairing_complete: { name: string; deviceId?: string };
  adapter_connected: { name: string };
  adapter_disconnected: { name: string };
  adapter_updated: { name: string; connected: boolean } | { adapters: AdapterEntry[] };
}

interface SettingsEvents {
  agent_created: { id: string };
  agent_updated: { id: string };
  agent_deleted: { id: string; pureId: string };
  crew_updated:
    | { action: 'created'; crew: CrewDefinition }
    | { action: 'updated' | 'deleted'; crewId: string };
  mcp_updated:
    | { action: 'created'; server: McpServerEntry }
    | { action: 'updated'; serverId: string; server: McpServerEntry }
    | { action: 'deleted'; serverId: string };
  /** The user has set models, web search or scripts anew. */
  config_updated: Record<string, never>;
  /** The company server has changed what it offers. */
  official_models_updated: { offered: number };
  /** Null once the backend has nothing to do with the server any more. */
  mcp_state: { serverId: string; state: McpServerState | null };
}
