/*
 * Gives an agent the tools to register, list, pause, resume and delete its own triggers. The
 * family is built for one agent, whose id is used for registering and listing and is compared
 * before any change. Registering passes the arguments through conditionOf, stores the trigger and
 * answers with its next time and a possible twin. Pausing, resuming and deleting share manage. The
 * remaining functions put stored triggers into words for the agent.
 */
import type { DeliveryMode, EventConfig, Hook, HookType, TimeConfig } from '../../../shared/records/hooks.ts';
import { localIso, readStoredTime } from '../../../shared/rules/localTime.ts';
import { answer, NUMBER, parameters, TEXT, type ToolFamily, ToolRefusal, textOf } from '../definition.ts';
import { conditionOf, SHORTEST_INTERVAL } from './condition.ts';

type Arguments = Record<string, unknown>;

/**
 * Serves only the description that the model reads. What is accepted is decided in conditionOf by
 * LIVE_EVENT_NAMES: an event missing here can still be registered, and adding one here doesn't
 * make it valid.
 */
const EVENTS = [
  'mail_message_received',
  'workflow_completed',
  'workflow_error',
  'workflow_step_advanced',
  'job_created',
  'job_updated',
  'job_deleted',
  'task_created',
  'task_updated',
  'agent_message',
  'agent_status',
  'message_sent',
  'plandeck_created',
  'plandeck_updated',
  'doc_created',
  'doc_updated',
  'library_file_uploaded',
  'library_auto_index_failed',
  'adapter_disconnected',
  'llm_proxy_degraded',
  'system_ready',
];

/**
 * Shared by the tools that pause, resume and delete.
 */
const TRIGGER_ID = parameters({ id: TEXT });

/** Agents have themselves woken later, at a time or by an event; each manages its own triggers only. */
export const triggerTools: ToolFamily = ({ agentId, triggers, mail }) => {
  /** Does something to a trigger, and tells what was done by its name. */
  const manage = (change: (id: string) => void, done: string) => (args: Arguments) =>
    answer(`Error: trigger could not be ${done}`, () => {
      const id = textOf(args.id);
      // The trigger is fetched before the change for two reasons: its owner has to be known, and
      // its description is still needed for the answer once it has been deleted.
      const trigger = triggers.getTrigger(id);
      if (!trigger) {
        throw new ToolRefusal(`trigger "${id}" not found. Call list_triggers to see your trigger ids.`);
      }
      // Ids are looked up among the triggers of all agents, so this comparison is what keeps an
      // agent to its own. It has to stay ahead of the change.
      if (trigger.agentId !== agentId) {
        throw new ToolRefusal(
          'that trigger belongs to another agent. You can only manage your own triggers.',
        );
      }
      // Called as a bare function: the methods of triggers passed to manage below must work
      // without their object as "this".
      change(id);
      return `Trigger "${trigger.description}" ${done}.`;
    });

  // The descriptions below are instructions to the model. Numbers written out in them, such as the
  // quotas, don't follow the limits in the code by themselves; only the shortest interval is
  // filled in from its constant.
  return {
    register_trigger: {
      description: `Register a trigger that wakes YOU at a future time or on a platform event, with an instruction that you write now.
USE WHEN the user asks for something later: "提醒我…", "每天…", "当…的时候", "以后每次…". DO NOT USE for what can be done now.
COST WARNING: every wake is a real model turn. Choose the lowest useful frequency (times by the minute, events at most every 5 minutes). Quotas per agent: 20 triggers; 50 wakes a day by events and intervals, and 50 by one-shots.
BEFORE registering, call list_triggers: the same condition with the same instruction is rejected.
AFTER registering you MUST tell the user in plain language what you registered, and that the hooks panel beside the chat pauses and deletes it.
LOOP SAFETY: never register a trigger for the event that woke the current turn.`,
      parameters: parameters(
        {
          description: {
            ...TEXT,
            description:
              'One plain-language sentence, the card title in the hooks panel, e.g. "每天早上 9 点提醒我发周报"',
          },
          type: { ...TEXT, enum: ['time', 'event'] },
          instruction: {
            ...TEXT,
            description:
              'The COMPLETE message you receive at fire time, with no memory of this conversation: what to do, with which inputs (one wake may tell of several events), what done looks like, and "if nothing actionable, finish quietly without notify_user".',
          },
        },
        {
          delivery_mode: {
            ...TEXT,
            enum: ['intra', 'inter'],
            description:
              'When you are busy: intra (default) joins the current turn before its next model call; inter waits as a separate FIFO turn, for work that must stay independent.',
          },
          at: {
            ...TEXT,
            description:
              'time, one-shot: ISO 8601, local unless it has a zone, e.g. "2026-09-08T09:00". A near time fires at the next minute: the way to say "1 minute from now".',
          },
          interval_minutes: {
            ...NUMBER,
            description: `time: integer >= ${SHORTEST_INTERVAL}, anchored to the last fire`,
          },
          times: { type: 'array', items: TEXT, description: 'time, daily: "HH:MM" in 24-hour local time' },
          days: {
            type: 'array',
            items: NUMBER,
            description: 'time, weekly, together with times: 1=Mon … 6=Sat, 0 or 7=Sun',
          },
          event: {
            ...TEXT,
            description: `event: any broadcast event name. Common ones: ${EVENTS.join(', ')}`,
          },
          filters_json: {
            ...TEXT,
            description:
              'event: JSON object of payload fields to match, e.g. {"jobId":"…"}, accountId for mail_message_received. For table_updated only tableId, tableName, nodeId, nodeName, action, actor, rowId.',
          },
          field_filters_json: {
            ...TEXT,
            description:
              'table_updated only, with tableId in filters_json: JSON object {field id, not its name: value}. Matches when a changed field enters that value, not when it is written again.',
          },
        },
      ),
      // A model may add a timezone though there is no such parameter. If it names the zone in
      // which this process runs anyway, it changes nothing; any other zone doesn't match here,
      // because times would not be read in it.
      ignores: (name, value) =>
        name === 'timezone' && value === Intl.DateTimeFormat().resolvedOptions().timeZone,
      instead: 'at comes once; interval_minutes, times, and days with times repeat.',
      execute: args =>
        answer('Error registering trigger', () => {
          // conditionOf runs while the arguments are put together, so when it refuses,
          // registerTrigger isn't reached and nothing is stored. It also proves that type is
          // "time" or "event", on which the cast relies. A blank description is left for
          // registerTrigger to refuse.
          const trigger = triggers.registerTrigger(agentId, {
            description: textOf(args.description),
            type: args.type as HookType,
            config: conditionOf(args, mail),
            instruction: textOf(args.instruction),
            deliveryMode: (args.delivery_mode || undefined) as DeliveryMode | undefined,
          });
          // Triggers that wait for an event have no time to tell, and the sentence is left out.
          const next = trigger.nextFireAt ? ` Next fire: ${localTime(trigger.nextFireAt)}.` : '';
          // The list is read after the registration and so contains the new trigger itself, which
          // nameTwin skips by its id.
          return `Trigger registered (id: ${trigger.id}).${next}${nameTwin(trigger, triggers.listTriggers(agentId))} Now tell the user in plain language what you registered, and mention they can pause or delete it anytime in the 「触发器」面板（对话区右上角的闪电图标，英文界面叫 Triggers）。`;
        }),
    },

    list_triggers: {
      description:
        'List all triggers registered for YOU with ids, schedules, state and fire counts. Call it before register_trigger, and whenever the user asks which reminders or automations exist.',
      parameters: parameters({}),
      execute: () =>
        answer('Error listing triggers', () => {
          const own = triggers.listTriggers(agentId);
          // Said in a sentence, as a heading with a zero and no lines below it would tell the
          // agent less.
          if (own.length === 0) return 'You have no triggers registered.';
          return [`Your triggers (${own.length}):`, ...own.map(describe)].join('\n');
        }),
    },

    pause_trigger: {
      description:
        'Stop one of your triggers from firing and keep its registration, for a temporary stop. Resume with resume_trigger.',
      parameters: TRIGGER_ID,
      execute: manage(triggers.pauseTrigger, 'paused'),
    },

    resume_trigger: {
      description:
        'Resume one of your paused triggers and clear its failure counter (triggers auto-pause after 3 consecutive failures; resuming re-arms them).',
      parameters: TRIGGER_ID,
      execute: manage(triggers.resumeTrigger, 'resumed'),
    },

    delete_trigger: {
      description:
        'Permanently delete one of your triggers and its fire history when it is no longer needed; use pause_trigger for a temporary stop.',
      parameters: TRIGGER_ID,
      execute: manage(triggers.deleteTrigger, 'deleted'),
    },
  };
};

/** The user may have meant the new one to take the place of the other. */
function nameTwin({ id, type, config }: Hook, own: Hook[]): string {
  // Looks from the end of the list for another trigger with the same condition. Paused ones don't
  // count, since they wake nobody. The configs are compared as JSON text, in which the order of
  // members matters: {"a":1,"b":2} and {"b":2,"a":1} are not seen as the same.
  const twin = own.findLast(
    other =>
      other.id !== id &&
      other.enabled &&
      other.type === type &&
      JSON.stringify(other.config) === JSON.stringify(config),
  );
  return twin
    ? ` You also have "${twin.description}" (id: ${twin.id}) for the same occasion, and both will wake you. If the new one is to replace it, call delete_trigger with that id now.`
    : '';
}

/** As the user's clock shows it, with its zone. */
const localTime = (moment: string): string => localIso(readStoredTime(moment)!);

/**
 * One line for each trigger, for example: - [id] "D" — daily at 09:00,18:30 | PAUSED |
 * delivery=intra | fired 0x. The next time and the failures appear only when there are any, so a
 * healthy trigger that waits for an event ends with its count.
 */
function describe(trigger: Hook): string {
  const { id, description, enabled, deliveryMode, fireCount, nextFireAt, consecutiveFailures } = trigger;
  return [
    `- [${id}] "${description}" — ${scheduleOf(trigger)}`,
    enabled ? 'enabled' : 'PAUSED',
    `delivery=${deliveryMode}`,
    `fired ${fireCount}x`,
    ...(nextFireAt ? [`next: ${localTime(nextFireAt)}`] : []),
    ...(consecutiveFailures ? [`consecutive failures: ${consecutiveFailures}`] : []),
  ].join(' | ');
}

function scheduleOf({ type, config }: Hook): string {
  // A trigger without a config is still listed with its id, so the agent can delete it, and the
  // others are listed as usual.
  if (!config) return 'damaged';
  if (type === 'event') {
    const { event, filters, fieldFilters } = config as EventConfig;
    // Leaves out whichever of the two is absent. With a filter the result reads: on event
    // "job_updated" filters={"jobId":"1"}.
    const conditions = Object.entries({ filters, fieldFilters }).filter(([, values]) => values);
    return [
      `on event "${event}"`,
      ...conditions.map(([name, values]) => `${name}=${JSON.stringify(values)}`),
    ].join(' ');
  }
  const time = config as TimeConfig;
  // There is no default: under strict null checks, a further kind in TimeConfig fails to compile
  // here until it has words of its own.
  switch (time.kind) {
    case 'once':
      return `once at ${time.at}`;
    case 'interval':
      return `every ${time.minutes} min`;
    case 'daily':
      return `daily at ${time.times.join(',')}`;
    case 'weekly':
      return `weekly days=${JSON.stringify(time.days)} at ${time.times.join(',')}`;
  }
}
