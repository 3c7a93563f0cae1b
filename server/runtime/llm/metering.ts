import type { LlmRequest, LlmUsage, OfficialContext } from './types.ts';

/** The books of the official model channel: every physical request is opened and closed in them. */
export interface CallMetering {
  /** Throws when the model may not be used now; else answers the attempt's id. */
  beginAttempt: (
    official: OfficialContext,
    messages: LlmRequest['messages'],
    tools: LlmRequest['tools'],
  ) => string;
  saveObservedOutput: (attemptId: string, tokens: number) => void;
  finishAttempt: (attemptId: string, outcome: AttemptOutcome) => void;
}

export interface AttemptOutcome {
  status: 'done' | 'aborted' | 'error';
  usage: LlmUsage | null;
  /** Estimate of the output received, in tokens. */
  observedOutput: number;
  error: unknown;
  /** Whether the endpoint had begun to answer. */
  accepted: boolean;
}

let books: CallMetering | undefined;

/** From now on every call for an official model is allowed and recorded there. */
export function keepBooks(kept: CallMetering): void {
  books = kept;
}

/** The running estimate is stored each time it has grown by this many tokens. */
const SAVE_STEP_TOKENS = 64;

/** One metered request: counts its output while it streams, and is closed exactly once. */
export class MeteredAttempt {
  accepted = false;
  readonly #metering: CallMetering;
  readonly #id: string;
  #characters = 0;
  #chinese = 0;
  #savedTokens = 0;
  #open = true;

  constructor(
    metering: CallMetering | undefined = books,
    official: OfficialContext,
    { messages, tools }: LlmRequest,
  ) {
    if (!metering) throw new Error('The official model channel is not available');
    this.#metering = metering;
    this.#id = metering.beginAttempt(official, messages, tools);
  }

  countOutput(text: string): void {
    for (const character of text) {
      this.#characters++;
      if (character >= '\u4e00' && character <= '\u9fff') this.#chinese++;
    }
    const tokens = this.#tokens();
    if (tokens - this.#savedTokens < SAVE_STEP_TOKENS) return;
    this.#savedTokens = tokens;
    this.#metering.saveObservedOutput(this.#id, tokens);
  }

  finish(status: AttemptOutcome['status'], usage: LlmUsage | null, error: unknown = null): void {
    if (!this.#open) return;
    this.#open = false;
    this.#metering.finishAttempt(this.#id, {
      status,
      usage,
      observedOutput: this.#tokens(),
      error,
      accepted: this.accepted,
    });
  }

  #tokens(): number {
    return Math.floor(this.#chinese + 0.75 * (this.#characters - this.#chinese));
  }
}
