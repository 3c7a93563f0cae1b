import { broadcast } from '../../events/sse.ts';
import { createHook, listHooks } from '../../models/hooks.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { DeliveryMode, Hook, HookType } from '../../shared/records/hooks.ts';
import { Refusal } from '../../shared/refusal.ts';
import { canonicalConfig, validateConfig } from './config.ts';
import { loadHooks } from './eventHooks.ts';
import { withNextFire } from './nextFire.ts';
import { momentText } from './schedule.ts';

/** However many of them are paused. */
const MAX_TRIGGERS_PER_AGENT = 20;
const MAX_DESCRIPTION_CHARS = 200;

/** A trigger as a model or another service asks for it; only its content is checked here. */
export interface TriggerRequest {
  description: string;
  type: HookType;
  config: Record<string, unknown>;
  instruction: string;
  deliveryMode?: DeliveryMode;
  origin?: string;
}

/** Has an agent woken from now on. What could go wrong later is refused now, in words for the model to mend it. */
export function registerTrigger(agentId: string, request: TriggerRequest): Hook {
  const { type, deliveryMode = 'intra', origin = 'manual' } = request;
  const description = request.description.trim();
  const instruction = request.instruction.trim();
  const config = withMoment(request.config);
  const fault =
    findTextFault(description, instruction) ??
    findChoiceFault(type, deliveryMode) ??
    validateConfig(type, config);
  if (fault) throw new Refusal(400, fault);

  const configJson = canonicalConfig(config);
  refuseSurplus(listHooks(agentId), { type, configJson, instruction, origin });
  const createdAt = new Date().toISOString();
  const hook = createHook({
    agentId,
    description,
    type,
    instruction,
    origin,
    deliveryMode,
    configJson,
    createdAt,
  });
  loadHooks();
  broadcast('hook_created', { hook });
  return withNextFire(hook);
}

/** Read in any form later, a moment could be taken for another time zone's. */
function withMoment(config: Record<string, unknown>): Record<string, unknown> {
  const at = isRecord(config) && config.kind === 'once' && momentText(config.at);
  return at ? { ...config, at } : config;
}

function findTextFault(description: string, instruction: string): string | null {
  if (!description) {
    return 'description is required: one plain-language sentence describing what this trigger does — it becomes the card title in the hooks panel, e.g. "每天早上 9 点提醒我发周报"';
  }
  if (description.length > MAX_DESCRIPTION_CHARS) {
    return `description too long (max ${MAX_DESCRIPTION_CHARS} chars): keep it one sentence`;
  }
  return instruction
    ? null
    : 'instruction is required: the full message you will receive when this trigger fires. Write it as a complete instruction to your future self — at fire time you will have no memory of registering this trigger.';
}

function findChoiceFault(type: string, deliveryMode: string): string | null {
  if (!['time', 'event'].includes(type)) return 'type must be "time" or "event"';
  return isDeliveryMode(deliveryMode) ? null : DELIVERY_MODE_FAULT;
}

export const DELIVERY_MODE_FAULT = 'deliveryMode must be "intra" or "inter"';

export const isDeliveryMode = (mode: unknown): mode is DeliveryMode => mode === 'intra' || mode === 'inter';

/**
 * A double is told as such also by an agent that has all the triggers it may have. Two instructions for one occasion are two
 * triggers, but who watches a table for a node needs no second reason to wake.
 */
function refuseSurplus(
  own: Hook[],
  {
    type,
    configJson,
    instruction,
    origin,
  }: Pick<Hook, 'type' | 'instruction' | 'origin'> & { configJson: string },
): void {
  const double = own.find(
    hook =>
      hook.enabled &&
      hook.type === type &&
      hook.config !== null &&
      canonicalConfig(hook.config) === configJson &&
      (hook.instruction === instruction || origin !== 'manual'),
  );
  if (double) {
    throw new Refusal(
      400,
      `Duplicate trigger: you already have an enabled trigger with the same type and config ("${double.description}", id=${double.id}). Call list_triggers to review it; if you want a different behavior, change the instruction or delete the old one first.`,
      { code: 'DUPLICATE_TRIGGER' },
    );
  }
  if (own.length >= MAX_TRIGGERS_PER_AGENT) {
    throw new Refusal(
      400,
      `Trigger quota reached: each agent may register at most ${MAX_TRIGGERS_PER_AGENT} triggers. Call list_triggers and delete_trigger to free a slot first.`,
    );
  }
}
