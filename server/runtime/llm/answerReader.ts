import { isRecord } from '../../shared/isRecord.ts';
import { APIConnectionError, faultIn, ModelError } from './errors.ts';
import { createThinkSplitter, type SplitPiece } from './thinkSplitter.ts';
import type { LlmStreamChunk, LlmUsage, ToolCall } from './types.ts';

/** What one streamed piece of the protocol may hold; vendors leave out any of it. */
interface WireChunk {
  choices?: {
    delta?: WireDelta;
    /** Endpoints that don't stream send the whole answer here. */
    message?: WireDelta;
    finish_reason?: string | null;
  }[];
  usage?: LlmUsage | null;
}

interface WireDelta {
  content?: unknown;
  reasoning_content?: string | null;
  reasoning?: string | null;
  tool_calls?: CallFragment[] | null;
}

interface CallFragment {
  index?: number | null;
  id?: string | null;
  function?: { name?: string | null; arguments?: string | null } | null;
}

interface ReaderEvents {
  /** Every text as it was received, for the estimate of the output. */
  onOutput?: (text: string) => void;
  onFirstText?: () => void;
  onToolName?: (name: string) => void;
}

/** Turns the pieces of one streamed answer into the chunks that callers see. */
export class AnswerReader {
  finishReason: string | null = null;
  usage: LlmUsage | null = null;
  readonly #events: ReaderEvents;
  readonly #splitter = createThinkSplitter();
  readonly #calls: StreamedCall[] = [];
  #sawText = false;
  #isEmpty = true;

  constructor(events: ReaderEvents = {}) {
    this.#events = events;
  }

  read(data: string): LlmStreamChunk[] {
    this.#isEmpty = false;
    const chunk = parse(data);
    const fault = faultIn(chunk);
    if (fault) throw new ModelError(fault);
    if (chunk.usage) this.usage = chunk.usage;
    const choice = chunk.choices?.[0];
    if (!choice) return [];
    if (choice.finish_reason) this.finishReason = choice.finish_reason;
    const delta = choice.delta ?? choice.message;
    return delta ? this.#readDelta(delta) : [];
  }

  /** What is still held back when the stream has ended. */
  end(): LlmStreamChunk[] {
    if (this.#isEmpty) throw new APIConnectionError('Connection error: the endpoint ended without an answer');
    const chunks = this.#splitter.flush().map(toChunk);
    if (this.#calls.length > 0) {
      const toolCalls = this.#calls
        .toSorted((a, b) => a.index - b.index)
        .map(({ id, name, arguments: args }) => ({ id, name, arguments: args }));
      chunks.push({ type: 'tool_calls', toolCalls });
    }
    return chunks;
  }

  #readDelta(delta: WireDelta): LlmStreamChunk[] {
    const chunks: LlmStreamChunk[] = [];
    const { text, thoughts } = readContent(delta.content);
    const reasoning = delta.reasoning_content || delta.reasoning || thoughts;
    if ((text || reasoning) && !this.#sawText) {
      this.#sawText = true;
      this.#events.onFirstText?.();
    }
    if (text) {
      this.#events.onOutput?.(text);
      for (const piece of this.#splitter.feed(text)) chunks.push(toChunk(piece));
    }
    if (reasoning) {
      this.#events.onOutput?.(reasoning);
      chunks.push({ type: 'reasoning', text: reasoning });
    }
    for (const fragment of delta.tool_calls ?? []) {
      const name = this.#addToCall(fragment);
      if (name) chunks.push({ type: 'tool_call_pending', name });
    }
    return chunks;
  }

  /** Answers the tool's name when it has just become known. */
  #addToCall(fragment: CallFragment): string {
    const part = fragment.function;
    const call = this.#callOf(fragment);
    if (fragment.id) call.id = fragment.id;
    if (part?.name) {
      call.name = part.name;
      this.#events.onOutput?.(part.name);
    }
    if (part?.arguments) {
      call.arguments += part.arguments;
      this.#events.onOutput?.(part.arguments);
    }
    if (!call.name || call.announced) return '';
    call.announced = true;
    this.#events.onToolName?.(call.name);
    return call.name;
  }

  #callOf({ index: given, id, function: part }: CallFragment): StreamedCall {
    const index = given ?? 0;
    const sameIndex = this.#calls.filter(call => call.index === index);
    const known = sameIndex.find(call => id && call.id === id) ?? sameIndex.at(-1);
    // Some give all calls the same index: then a new id that comes with a name is a call of its own.
    const isNew = known?.id && known.name && id && id !== known.id && part?.name;
    if (known && !isNew) return known;
    const call = { index, id: '', name: '', arguments: '', announced: false };
    this.#calls.push(call);
    return call;
  }
}

/** A tool call as far as it has arrived. */
interface StreamedCall extends ToolCall {
  index: number;
  announced: boolean;
}

function parse(data: string): WireChunk {
  try {
    return JSON.parse(data);
  } catch {
    throw new APIConnectionError('Connection error: the answer broke off or is damaged');
  }
}

function toChunk({ channel, text }: SplitPiece): LlmStreamChunk {
  return { type: channel, text };
}

/** Some vendors send the content as a list of text parts and thinking parts. */
function readContent(content: unknown): { text: string; thoughts: string } {
  if (typeof content === 'string') return { text: content, thoughts: '' };
  const read = { text: '', thoughts: '' };
  for (const part of Array.isArray(content) ? content : []) {
    if (!isRecord(part)) continue;
    if (typeof part['text'] === 'string') read.text += part['text'];
    else read.thoughts += readContent(part['thinking']).text;
  }
  return read;
}
