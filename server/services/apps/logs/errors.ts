/*
 * Turns any thrown or answered value into one short text and a structured detail. The value is
 * first freed of its `error` wrappers, then described, and the same cut text serves as `error` and
 * as `message`. What the caller knows in `context` wins over what the failure says of itself.
 * Details pass through a projection that limits depth, items and members and breaks cycles, so
 * that they can be turned into JSON.
 */
import { t } from '../../../i18n/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { ErrorDetail } from '../../../shared/records/appPrograms.ts';

const MAX_MESSAGE_LENGTH = 2000;
const MAX_DEPTH = 3;
const MAX_ITEMS = 20;
const MAX_MEMBERS = 30;

/** Where and when something failed, as far as that is known. */
export type ErrorContext = Partial<Omit<ErrorDetail, 'message'>>;

/** Whatever was thrown or answered, as one readable text and what programs make of it. */
export function normalizeError(
  failure: unknown,
  context: ErrorContext = {},
): { error: string; errorDetail: ErrorDetail } {
  const value = unwrap(failure);
  const error = (describe(value) || t('api.apps.unknownFailure')).slice(0, MAX_MESSAGE_LENGTH);
  // A record without a message text would lose its members, so it becomes the details itself: `{
  // code: 7 }` gives the code `'7'` and the details `{ code: 7 }`.
  const isBare = isRecord(value) && !(value instanceof Error) && typeof value.message !== 'string';
  const details = context.details ?? (isBare ? value : undefined);
  const { componentId, runId, attempt, logCursor } = context;
  // Attempt 0 and cursor 0 are kept, since these are compared with undefined; empty ids are left
  // out.
  return {
    error,
    errorDetail: {
      code: String(context.code ?? ((isRecord(value) && value.code) || 'RUNTIME_ERROR')),
      message: error,
      ...(componentId && { componentId }),
      ...(runId && { runId }),
      ...(attempt !== undefined && { attempt }),
      retryable: context.retryable === true,
      ...(logCursor !== undefined && { logCursor }),
      ...(details !== undefined && { details: safeErrorDetails(details) }),
    },
  };
}

/** Answers of pages and browsers hold the failure in their member `error`. */
function unwrap(failure: unknown): unknown {
  let value = failure;
  // The bound also ends the walk when `error` refers back to its own holder.
  for (let depth = 0; depth < 3; depth++) {
    if (!isRecord(value) || value.message || !isRecord(value.error)) break;
    value = value.error;
  }
  return value;
}

function describe(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return value.message || value.name;
  if (isRecord(value) && typeof value.message === 'string') return value.message;
  if (isRecord(value) && typeof value.error === 'string') return value.error;
  const details = safeErrorDetails(value);
  // For undefined or a function `JSON.stringify` returns undefined; the empty text then makes
  // `normalizeError` take its fallback.
  return typeof details === 'string' ? details : (JSON.stringify(details) ?? '');
}

/** As much of a value as can be kept and shown, however large or entangled it is. */
function safeErrorDetails(value: unknown): unknown {
  const seen = new Set<object>();
  const project = (item: unknown, depth: number): unknown => {
    if (item === null || ['string', 'number', 'boolean'].includes(typeof item)) return item;
    if (item === undefined || typeof item === 'function' || typeof item === 'symbol') return undefined;
    // The value itself has depth 0, so objects at depth 4 are replaced. Strings, numbers and
    // booleans there have already been returned.
    if (depth > MAX_DEPTH) return '[truncated]';
    if (typeof item !== 'object') return String(item);
    // `Object.keys` would miss the name and message of an ordinary Error.
    if (item instanceof Error) {
      const { code } = item as NodeJS.ErrnoException;
      return { name: item.name, message: item.message, ...(code !== undefined && { code }) };
    }
    // `seen` holds whatever was visited, not just the ancestors, so an object that stands in two
    // places is shown at the first one.
    if (seen.has(item)) return '[circular]';
    seen.add(item);
    if (Array.isArray(item)) return item.slice(0, MAX_ITEMS).map(entry => project(entry, depth + 1));
    const members = Object.keys(item).slice(0, MAX_MEMBERS);
    const projected = members.map(name => [
      name,
      project((item as Record<string, unknown>)[name], depth + 1),
    ]);
    return Object.fromEntries(projected.filter(([, member]) => member !== undefined));
  };
  return project(value, 0);
}
