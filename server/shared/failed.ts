/** What went wrong, as an answer to callers that go on with it; others are thrown a `Refusal`. */
export interface Failure {
  success: false;
  error: string;
  /** By which others know it. */
  code?: string;
}

export const failed = (error: string, code?: string): Failure => ({
  success: false,
  error,
  ...(code && { code }),
});
