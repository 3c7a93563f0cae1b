// Triggers: what an agent has asked to be woken for, and what came of it.

export type HookType = 'time' | 'event';
/** `intra` joins the turn that the agent runs, `inter` is always a turn of its own. */
export type DeliveryMode = 'intra' | 'inter';
export type HookScalar = string | number | boolean;

/** Times are local, "HH:MM"; 0 and 7 are Sunday. */
export type TimeConfig =
  | { kind: 'once'; at: string }
  | { kind: 'interval'; minutes: number }
  | { kind: 'daily'; times: string[] }
  | { kind: 'weekly'; days: number[]; times: string[] };

export interface EventConfig {
  /** The name of a live event. */
  event: string;
  /** Values of the event's own members. */
  filters?: Record<string, HookScalar>;
  /** For `table_updated`: what fields of the row must have changed to, by field id. */
  fieldFilters?: Record<string, HookScalar>;
}

export interface Hook {
  id: string;
  agentId: string;
  /** One sentence, by which the user knows it. */
  description: string;
  type: HookType;
  /** Null when it can't be read; such a trigger never fires. */
  config: TimeConfig | EventConfig | null;
  /** What the agent is told when it is woken. */
  instruction: string;
  enabled: boolean;
  /** `manual`, or `auto:` or `suggested:` and the map node that the trigger watches a table for. */
  origin: string;
  deliveryMode: DeliveryMode;
  fireCount: number;
  /** ISO 8601; an interval counts from here, so it also moves over times that were missed. */
  lastFiredAt: string | null;
  consecutiveFailures: number;
  createdAt: string;
  updatedAt: string;
  /** Not in the event of its creation. */
  nextFireAt?: string | null;
}

/**
 * `pending`: what the agent must know is being put together; `sent`: the agent has been told; then how its turn ended.
 */
export type FireStatus = 'pending' | 'sent' | 'ok' | 'error';

/** One time that a trigger woke its agent, or tried to. */
export interface HookFire {
  id: string;
  hook_id: string;
  fired_at: string;
  status: FireStatus;
  /** Why it failed. */
  note: string | null;
  /** The turn that carries it; null when none was ever reached. */
  task_id: string | null;
  retryable: boolean;
}

export interface HookEvents {
  hook_created: { hook: Hook };
  hook_updated: { hook: Hook };
  hook_deleted: { hookId: string; agentId: string };
  hook_fired: {
    hookId: string;
    fireId: string;
    agentId: string;
    taskId: string | null;
    firedAt: string;
    description: string;
    status: 'sent' | 'error';
    error: string | null;
  };
}
