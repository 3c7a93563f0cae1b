import type { AnswerPart, PromptMessage } from './libraries.ts';

type AssistantPart = Extract<PromptMessage, { role: 'assistant' }>['content'][number];
type Thought = Extract<AssistantPart, { type: 'reasoning' }>;

/** What a vendor wants back with a tool call that its model has made. */
interface CallOrigin {
  /** The signed reasoning that led to the call. */
  thoughts: Thought[];
  /** The signature of the call itself. */
  signature: Thought['providerOptions'];
}

/** Longer than any run of calls whose reasoning a vendor still asks for. */
const KEPT_CALLS = 1000;

/**
 * Remembers the reasoning behind tool calls. Vendors sign it and refuse to go on without it, and the
 * chat-completions protocol has no place for it.
 */
export class CallOrigins {
  readonly #origins = new Map<string, CallOrigin>();

  find(callId: string): CallOrigin | undefined {
    return this.#origins.get(callId);
  }

  /** Follows one answer and keeps what belongs to its tool calls. */
  follow(): (part: AnswerPart) => void {
    let thoughts: Thought[] = [];
    return part => {
      switch (part.type) {
        case 'reasoning-start':
          thoughts.push({ type: 'reasoning', text: '', providerOptions: part.providerMetadata });
          break;
        case 'reasoning-delta':
        case 'reasoning-end': {
          const thought = thoughts.at(-1);
          if (!thought) break;
          if (part.type === 'reasoning-delta') thought.text += part.delta;
          // The signature comes last.
          thought.providerOptions = part.providerMetadata ?? thought.providerOptions;
          break;
        }
        case 'tool-call':
          this.#keep(part.toolCallId, { thoughts, signature: part.providerMetadata });
          thoughts = [];
      }
    };
  }

  #keep(callId: string, origin: CallOrigin): void {
    this.#origins.set(callId, origin);
    const [oldest] = this.#origins.keys();
    if (this.#origins.size > KEPT_CALLS && oldest) this.#origins.delete(oldest);
  }
}
