/*
 * Turns the flat arguments of a trigger into the config that is stored: a time schedule, or an
 * event with its filters. conditionOf chooses the branch by type. For events, refuseSilence stops
 * conditions that could never come true; for times, timeConfigOf settles on one shape out of
 * several optional fields. Values of the wrong form are partly let through, because the
 * registration refuses them in words of its own.
 */
import { LIVE_EVENT_NAMES } from '../../../events/names.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { LiveEventName, LiveEvents } from '../../../shared/records/liveEvents.ts';
import { MAX_WAKES_PER_DAY } from '../../../shared/rules/limits.ts';
import { isTeamId } from '../../../shared/rules/tables/teamId.ts';
import { refuseUnknown, ToolRefusal, textOf } from '../definition.ts';
import { anyJsonOf } from '../jsonArguments.ts';
import type { AgentMail } from '../mail/types.ts';

type Arguments = Record<string, unknown>;

/** In minutes. */
export const SHORTEST_INTERVAL = Math.ceil((24 * 60) / MAX_WAKES_PER_DAY);

/** A filter is compared with a whole value, and a sender has none. */
const MAIL_FILTERS = ['accountId', 'folderId', 'subject', 'hasAttachments'];

/** What is known of the events that agents mostly wait for: a filter by anything else would never match. */
const MEMBERS: { [Name in LiveEventName]?: (keyof LiveEvents[Name] & string)[] } = {
  workflow_started: ['jobId', 'totalSteps'],
  workflow_step_advanced: ['jobId', 'currentStep', 'totalSteps'],
  workflow_completed: ['jobId'],
  workflow_error: ['jobId', 'error'],
  job_created: ['id', 'title', 'type', 'crewId'],
  job_updated: ['jobId', 'status'],
  job_deleted: ['id'],
  doc_created: ['id', 'title', 'folder'],
  doc_updated: ['id', 'folder'],
  doc_deleted: ['id'],
  plandeck_updated: ['id'],
  plandeck_deleted: ['id'],
  library_file_uploaded: ['libraryId', 'batchId'],
  library_auto_index_failed: ['libraryId'],
};

/** The condition that the flat arguments mean. */
export function conditionOf(args: Arguments, mail: AgentMail): Record<string, unknown> {
  if (args.type === 'time') return timeConfigOf(args);
  if (args.type !== 'event') throw new ToolRefusal('type must be "time" or "event".');
  const event = textOf(args.event).trim();
  // An empty name passes here and is refused by the registration, which asks for config.event.
  if (event && !LIVE_EVENT_NAMES.includes(event)) {
    throw new ToolRefusal(`there is no event "${event}". Events: ${LIVE_EVENT_NAMES.join(', ')}.`);
  }
  const filters = parsed(args, 'filters_json', '{"jobId":"abc"}');
  // Filters that aren't an object count as none for this check, yet are handed on below as they
  // came. A JSON null is falsy, so its key is left out of the config altogether.
  refuseSilence(event, isRecord(filters) ? filters : {}, mail);
  const fieldFilters = parsed(args, 'field_filters_json', '{"field-id":"待处理"}');
  return {
    event,
    ...(filters ? { filters } : {}),
    ...(fieldFilters ? { fieldFilters } : {}),
  };
}

/** What would never happen is said now, not noticed in a week. */
function refuseSilence(event: string, filters: Arguments, mail: AgentMail): void {
  const { accountId, tableId } = filters;
  const names = Object.keys(filters);
  if (event === 'mail_message_received') {
    refuseUnknown(names, MAIL_FILTERS, {
      whose: 'new mail has',
      listed: 'It can be filtered by',
      advice:
        'Leave that out, and say in the instruction which mails it is about, and to finish quietly with all others.',
    });
  }
  // Without an accountId the question is whether any mailbox at all is open to agents.
  if (event === 'mail_message_received' && !mail.tellsNews(accountId ? String(accountId) : null)) {
    throw new ToolRefusal(
      `you would never hear of new mail: ${accountId ? `the mailbox ${accountId} is not open to agents, or doesn't exist` : 'no mailbox is open to agents'}. Ask the user to add it in Settings → Mail and to allow agents to read it there, and register the trigger afterwards.`,
    );
  }
  const members = MEMBERS[event as LiveEventName];
  // Events missing from MEMBERS aren't checked by name. A nested value such as {"a":{}} is also
  // let through, so that the agent hears that a filter must be a scalar, and not just that the
  // name is unknown.
  if (members && !Object.values(filters).some(isRecord)) {
    refuseUnknown(names, members, { whose: `${event} has`, listed: 'It can be filtered by' });
  }
  if (event === 'table_updated' && isTeamId('table', String(tableId))) {
    throw new ToolRefusal(
      'that table belongs to a team, whose changes are the event "twin_table_changed". Use that event with tableId in filters_json, and without field_filters_json.',
    );
  }
}

/**
 * The order of the checks matters: contradictions are refused first, then the first shape that
 * fits is taken. Fields that were filled in with 0, "" or [] count as left out.
 */
function timeConfigOf({ at, interval_minutes: interval, times, days }: Arguments): Arguments {
  // Zero, empty and unreadable values all become NaN, which stands for "not given", while "29"
  // becomes 29. A negative number stays, and without at it goes on as an interval.
  const minutes = Number(interval) || Number.NaN;
  const isRepeated = minutes > 0 || isFilled(times) || isFilled(days);
  if (isGiven(at) && isRepeated) {
    throw new ToolRefusal(
      "at comes once, and interval_minutes, times and days repeat: they can't be combined. To repeat something every day, give times without at. To begin an interval later, register a one-shot trigger now whose instruction is to register the interval then.",
    );
  }
  if (isGiven(at)) return { kind: 'once', at };
  if (minutes > 0 && isFilled(times)) {
    throw new ToolRefusal(
      'interval_minutes counts from now on, and times are times of the day: give one of them. For every 30 minutes from 9 to 11, give times ["09:00","09:30","10:00","10:30","11:00"].',
    );
  }
  if (!Number.isNaN(minutes)) {
    refuseTooOften(minutes);
    return { kind: 'interval', minutes };
  }
  // Weekly has to come before daily, since its times alone would already pass for daily. Days
  // without times fit neither and end in the refusal below.
  if (isGiven(days) && isGiven(times)) return { kind: 'weekly', days, times };
  if (isGiven(times)) return { kind: 'daily', times };
  throw new ToolRefusal(
    'type=time needs exactly one schedule shape: at (one-shot), interval_minutes (interval), times (daily), or days+times (weekly). Leave the unused fields empty.',
  );
}

/** What isn't a whole number of minutes has a refusal of its own. */
function refuseTooOften(minutes: number): void {
  // With 50 wakes a day, 1440 / 50 = 28.8 is rounded up to 29: 28 is refused here and 29 passes.
  // Values like 2.5 or -5 return without a word, for the registration to refuse.
  if (!Number.isInteger(minutes) || minutes < 1 || minutes >= SHORTEST_INTERVAL) return;
  throw new ToolRefusal(
    `every ${minutes} minutes would need more than the ${MAX_WAKES_PER_DAY} wakes that an agent has each day. The shortest interval is ${SHORTEST_INTERVAL} minutes. Choose a longer one, or the event that you wait for, or times of the day.`,
  );
}

const isFilled = (value: unknown): boolean => Array.isArray(value) && value.length > 0;

/**
 * Wider than isFilled: a string counts as given too, even where a list belongs. What is malformed
 * thus reaches the registration instead of being dropped silently.
 */
const isGiven = (value: unknown): boolean =>
  value !== undefined && value !== null && value !== '' && !(Array.isArray(value) && value.length === 0);

function parsed(args: Arguments, name: string, example: string): unknown {
  try {
    return anyJsonOf(args, name);
  } catch {
    // The parser's own error is replaced by one with an example of the right form, which the agent
    // can copy.
    throw new ToolRefusal(
      `${name} is not valid JSON. Expected an object string like ${example} — or omit it entirely.`,
    );
  }
}
