import type { WireMessage } from '../server/runtime/llm/types.ts';
import { hasReasoning, inStrictOrder, withoutReasoning, withSingleCalls } from './earlierMessages.ts';

export type RequestBody = Record<string, unknown>;

/** What a vendor may not know, or not allow for a model; every request works without them. */
const OPTIONAL = [
  'temperature',
  'max_tokens',
  'max_completion_tokens',
  'reasoning_effort',
  'thinking',
  'stream_options',
];

/** What leaves no room for the request in a small window is named like this by some servers. */
const ANSWER_LENGTH = ['in the completion', 'output tokens'];

/** What else vendors call a parameter. */
const OTHER_NAMES: Record<string, string[]> = {
  max_tokens: ANSWER_LENGTH,
  reasoning_effort: ['thinking', 'effort', 'reasoningEffort'],
  max_completion_tokens: ['max_tokens', ...ANSWER_LENGTH],
};

/** How vendors say that a parameter, or its value, is the reason. */
const REASONS =
  /unsupported|not support|unrecognized|unknown|unexpected|extra input|not (permitted|allowed)|too large|less than|range|at most|exceed|maximum context length|only \S+ is allowed/i;

/** The form that some want the messages in: see `inStrictOrder`. */
const MESSAGE_ORDER = 'message_order';

/** Some also take two results in a row for two questions: see `withSingleCalls`. */
const SEVERAL_CALLS = 'several_calls';

/** How they ask for both. */
const ORDER = new RegExp(
  [
    /unexpected role\b.{0,40}\bafter role|expected last role|message_order/,
    /tool call ids?\b.{0,300}\b(must|should) be\b/,
    /\b(roles?|messages?)\b.{0,40}\b(must|should) alternate\b/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'is',
);

/** What vendors are known to refuse; the others' refusals are learnt. */
const KNOWN = new Map([
  ['cerebras', ['reasoning_content']],
  ['groq', ['reasoning_content']],
  ['mistral', ['reasoning_content', MESSAGE_ORDER, 'stream_options']],
]);

/** What requests for a model such as `groq/llama` come without from the start. */
export function knownRefusals(model: string): Set<string> {
  return new Set(KNOWN.get(model.slice(0, model.indexOf('/'))));
}

/** What a vendor's refusal is about, if requests can do without it; null when it is about something else. */
export function refusedParameter(body: RequestBody, refusal: string): string | null {
  // Others demand the reasoning that is missing: that is something which the caller can add.
  if (!REASONS.test(refusal)) return null;
  if (refusal.includes('reasoning_content')) {
    return hasReasoning(messagesOf(body)) ? 'reasoning_content' : null;
  }
  const isNamed = (name: string) => {
    const names = [name, ...(OTHER_NAMES[name] ?? [])];
    return new RegExp(`\\b(${names.join('|')})\\b`, 'i').test(refusal);
  };
  return OPTIONAL.find(name => body[name] !== undefined && isNamed(name)) ?? null;
}

export interface Failure {
  status: number;
  text: string;
}

/**
 * The same for any failure of a request that came `without` something already. Servers on the user's own computer refuse
 * the form of the messages with any status.
 */
export function refusedBy(
  body: RequestBody,
  { status, text }: Failure,
  without: ReadonlySet<string>,
): string | null {
  if (ORDER.test(text)) {
    if (!without.has(MESSAGE_ORDER)) return MESSAGE_ORDER;
    return messagesOf(body).some(({ tool_calls: calls = [] }) => calls.length > 1) ? SEVERAL_CALLS : null;
  }
  return [400, 422].includes(status) ? refusedParameter(body, text) : null;
}

export function withoutParameter(body: RequestBody, name: string): RequestBody {
  if (name === 'reasoning_content') return { ...body, messages: withoutReasoning(messagesOf(body)) };
  if (name === MESSAGE_ORDER) return { ...body, messages: inStrictOrder(messagesOf(body)) };
  if (name === SEVERAL_CALLS) return { ...body, messages: withSingleCalls(messagesOf(body)) };
  const { [name]: value, ...rest } = body;
  // Newer models know the limit by another name, and refuse that in turn if they don't.
  return name === 'max_tokens' && value !== undefined ? { ...rest, max_completion_tokens: value } : rest;
}

export function messagesOf({ messages }: RequestBody): WireMessage[] {
  return Array.isArray(messages) ? messages : [];
}
