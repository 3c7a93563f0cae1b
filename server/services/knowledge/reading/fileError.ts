import type { ReadFailure } from './records.ts';

/** A file that can't be read, for a reason that the user is told. */
export class FileError extends Error {
  override name = 'FileError';
  readonly code: ReadFailure;

  constructor(code: ReadFailure, cause?: unknown) {
    super(cause instanceof Error ? cause.message : code, { cause });
    this.code = code;
  }
}
