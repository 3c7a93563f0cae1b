import type { NamedFailure } from './records/chat.ts';
import { storageCode } from './storageCode.ts';

/**
 * In which member of the answer the clients of a route look for the text of a failure: beside a `success` of false,
 * or, for `detail` and `only-error`, with nothing else. `coded-error` answers `error: {code, message}`, as apps and web
 * pages are told.
 */
export type FailureForm = 'error' | 'message' | 'detail' | 'only-error' | 'coded-error';

interface RefusalOptions {
  /** Tells programs what happened, as the text does for people; the page knows failures by it. */
  code?: string;
  /** Further members of the answer. */
  details?: Record<string, unknown>;
  /** Where clients look for this one, if not where the route tells its other failures. */
  form?: FailureForm;
  cause?: unknown;
}

/** Something that was asked for and can't be done, in words for who asked. Routes answer it with its status. */
export class Refusal extends Error {
  override name = 'Refusal';
  readonly status: number;
  readonly code?: string;
  readonly details?: Record<string, unknown>;
  readonly form?: FailureForm;

  constructor(status: number, message: string, { cause, ...options }: RefusalOptions = {}) {
    super(message, { cause });
    this.status = status;
    Object.assign(this, options);
  }
}

/** What names a failure for the page, which then has words of its own for it; nothing for one that only speaks. */
export function nameOfFailure(error: unknown): NamedFailure {
  const code = storageCode(error);
  return code ? { code } : nameIn(error);
}

function nameIn(error: unknown): NamedFailure {
  if (!(error instanceof Error)) return {};
  if (!(error instanceof Refusal && error.code)) return nameIn(error.cause);
  const { code, details } = error;
  return { code, ...(details && { details }) };
}
