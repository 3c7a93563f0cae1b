interface RefusalOptions {
  /** Tells programs what happened, as the text does for people; the page knows failures by it. */
  code?: string;
  /** Further members of the answer. */
  details?: Record<string, unknown>;
}

/** Something that was asked for and can't be done, in words for who asked. Routes answer it with its status. */
export class Refusal extends Error {
  override name = 'Refusal';
  readonly status: number;
  readonly code?: string;
  readonly details?: Record<string, unknown>;

  constructor(status: number, message: string, { code, details }: RefusalOptions = {}) {
    super(message);
    this.status = status;
    if (code) this.code = code;
    if (details) this.details = details;
  }
}
