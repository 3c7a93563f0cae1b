/*
 * Checks the condition of a trigger and answers with the first fault found, or null. Time
 * conditions are judged by their kind; event conditions by the event name, then the filters, then
 * the field filters, for which the table is looked up. Later checks rely on earlier ones, so their
 * order matters. Apart from that, canonicalConfig turns a condition into text for comparison.
 */
import { getTable } from '../../models/mapTables/tables.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { HookType } from '../../shared/records/hooks.ts';
import { localIso } from '../../shared/rules/localTime.ts';
import { GRACE_MS, momentOf, momentText } from './schedule.ts';

type Fields = Record<string, unknown>;

const KINDS = ['once', 'interval', 'daily', 'weekly'];
const TABLE_FILTERS = ['tableId', 'tableName', 'nodeId', 'nodeName', 'action', 'actor', 'rowId'];

/**
 * What is wrong with the condition of a trigger, in words that help a model to do better; null when nothing is. What it
 * asks of a table must be there.
 */
export function validateConfig(type: HookType, config: unknown): string | null {
  if (!isRecord(config)) {
    return 'config must be an object. For type=time: {kind:"once",at} | {kind:"interval",minutes} | {kind:"daily",times:["HH:MM",...]} | {kind:"weekly",days:[1-7],times:[...]}. For type=event: {event:"<event_name>", filters:{...}?}';
  }
  return type === 'time' ? findTimeFault(config) : findEventFault(config);
}

function findTimeFault({ kind, at, minutes, times, days }: Fields): string | null {
  if (!KINDS.includes(kind as string)) return `config.kind must be one of: ${KINDS.join(', ')}`;
  if (kind === 'once') {
    // momentText has to accept the value first; only then may momentOf read it as a string.
    return momentText(at)
      ? findPast(momentOf(at as string))
      : 'kind=once requires config.at: an ISO 8601 datetime, e.g. "2026-09-08T09:00" (local time unless a timezone suffix is given). A near-future or just-past (within ~2 min) time fires on the next minute tick — this is also the way to trigger "about a minute from now". A time further in the past is refused.';
  }
  if (kind === 'interval') {
    // Number.isInteger doesn't convert text, so "5" is refused just as 0 and 1.5 are.
    return Number.isInteger(minutes) && (minutes as number) >= 1
      ? null
      : 'kind=interval requires config.minutes: an integer >= 1 (1 minute is the finest granularity). Anchored to the last fire time, or registration time for the first fire.';
  }
  // Only daily and weekly get this far, and both need times. The hour takes two digits and the day
  // ends at 23:59: "09:00" passes, "9:00" and "24:00" don't. A new entry in KINDS without a branch
  // of its own would be checked for times, too.
  const isTime = (time: unknown) => typeof time === 'string' && /^([01]\d|2[0-3]):[0-5]\d$/.test(time);
  if (!isFilledList(times, isTime)) {
    return `kind=${kind} requires config.times: a non-empty array of "HH:MM" strings (24h, local time), e.g. ["09:00","18:30"]`;
  }
  // Sunday may be written as 0 or 7, so eight numbers stand for seven days.
  const isDay = (day: unknown) => Number.isInteger(day) && (day as number) >= 0 && (day as number) <= 7;
  if (kind === 'weekly' && !isFilledList(days, isDay)) {
    return 'kind=weekly requires config.days: a non-empty array of weekdays, 1=Mon ... 6=Sat, 0 or 7=Sun, e.g. [1,3,5]';
  }
  return null;
}

function findPast(moment: number): string | null {
  const now = new Date();
  // A moment still to come gives a negative difference and passes. One that has just gone by
  // passes while it is less than GRACE_MS old; at exactly GRACE_MS it is refused.
  return now.getTime() - moment < GRACE_MS
    ? null
    : `config.at has passed already: ${localIso(new Date(moment))}. It is ${localIso(now)} now. Ask the user if you are not sure which time was meant.`;
}

function findEventFault({ event, filters, fieldFilters }: Fields): string | null {
  if (typeof event !== 'string' || !event.trim()) {
    return 'type=event requires config.event: the platform event name to subscribe, e.g. "workflow_completed", "job_created", "agent_message". Any event the platform broadcasts is subscribable.';
  }
  if (filters !== undefined && !isRecord(filters)) {
    return 'config.filters must be an object of key:value pairs matched against the event payload fields (e.g. {"jobId":"..."}). Omit it to match every occurrence of the event.';
  }
  for (const [key, value] of Object.entries(filters ?? {})) {
    // Matching compares String(payload[key]) with the expected text. A misspelt key would read as
    // "undefined" there and leave the trigger silent, so it is refused now. Other events have no
    // such list, and their keys pass unchecked.
    if (event === 'table_updated' && !TABLE_FILTERS.includes(key)) {
      return `Unsupported table_updated filters key "${key}". Supported keys: ${TABLE_FILTERS.join(', ')}. For row field values use config.fieldFilters with stable field IDs.`;
    }
    // An object would be compared as "[object Object]". null is refused as well, since its typeof
    // is 'object'.
    if (!isScalar(value)) {
      return `config.filters["${key}"] must be a scalar (string/number/boolean). Nested matching is not supported.`;
    }
  }
  // Without filters the table id is undefined here, and findFieldFault refuses that for a
  // table_updated event.
  return fieldFilters === undefined ? null : findFieldFault(event, filters?.tableId, fieldFilters);
}

function findFieldFault(event: string, tableId: unknown, fieldFilters: unknown): string | null {
  if (event !== 'table_updated') {
    return 'config.fieldFilters is only supported for table_updated; use config.filters for top-level fields of other events.';
  }
  if (!isRecord(fieldFilters) || Object.keys(fieldFilters).length === 0) {
    return 'config.fieldFilters must be a non-empty object {fieldId: expectedValue}. For table_updated it matches only fields changed to that value, using stable field IDs rather than display names.';
  }
  // A tableName passes as a filter but isn't enough here, because the table is looked up by its
  // id.
  if (typeof tableId !== 'string' || !tableId) {
    return 'config.fieldFilters requires config.filters.tableId so the field IDs can be verified against the target table.';
  }
  const table = getTable(tableId);
  if (!table) return `config.filters.tableId references a missing table: ${tableId}`;
  for (const [fieldId, value] of Object.entries(fieldFilters)) {
    // Matching looks for the field id among the keys of the written values. A display name would
    // not be found there, and the trigger would never fire.
    if (!table.fields.some(({ id }) => id === fieldId)) {
      return `config.fieldFilters["${fieldId}"] has an unknown field ID for table ${tableId}. Read the table schema and use its exact field id, not the display name.`;
    }
    if (!isScalar(value)) {
      return `config.fieldFilters["${fieldId}"] must be a scalar (string/number/boolean).`;
    }
  }
  return null;
}

/** The form in which two conditions are compared: the order of their members means nothing. */
export const canonicalConfig = (config: object): string =>
  JSON.stringify(Object.fromEntries(Object.entries(config).sort(([one], [other]) => (one < other ? -1 : 1))));

const isScalar = (value: unknown): boolean => ['string', 'number', 'boolean'].includes(typeof value);

/**
 * every() is true for an empty array, so without the length check a trigger with no times at all
 * would pass.
 */
const isFilledList = (value: unknown, fits: (item: unknown) => boolean): boolean =>
  Array.isArray(value) && value.length > 0 && value.every(fits);
