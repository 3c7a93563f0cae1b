/*
 * Turns the parts of a vendor's answer into the chat-completions protocol, either piece by piece
 * for a stream or all at once. The function for streams keeps state about the tool calls it has
 * seen, so it serves one answer only and needs the parts in their order. Both ways share the same
 * head, finish reasons and token counts.
 */
import { randomUUID } from 'node:crypto';
import type { AnswerPart } from './libraries.ts';

type Finish = Extract<AnswerPart, { type: 'finish' }>;

/**
 * A reason that isn't listed here is told as 'stop'.
 */
const FINISH_REASONS: Partial<Record<Finish['finishReason']['unified'], string>> = {
  length: 'length',
  'tool-calls': 'tool_calls',
  'content-filter': 'content_filter',
};

/** Answers a function that turns the parts of one answer into pieces of the chat-completions protocol. */
export function answerTranslator(model: unknown, withUsage: boolean): (part: AnswerPart) => object[] {
  const calls = new Map<string, { index: number; hasArguments: boolean }>();
  // Made once, so that all pieces of an answer carry the same id and time.
  const head = answerHead('chat.completion.chunk', model);
  const delta = (content: object, finish_reason: string | null = null) => [
    { ...head, choices: [{ index: 0, delta: content, finish_reason }] },
  ];
  const callArguments = (id: string, text: string) => {
    const call = calls.get(id);
    // Empty text leaves `hasArguments` false, so the whole input can still follow with the
    // 'tool-call' part.
    if (!call || !text) return [];
    call.hasArguments = true;
    return delta({ tool_calls: [{ index: call.index, function: { arguments: text } }] });
  };

  return part => {
    switch (part.type) {
      case 'stream-start':
        return delta({ role: 'assistant', content: '' });
      case 'text-delta':
        return delta({ content: part.delta });
      case 'reasoning-delta':
        return part.delta ? delta({ reasoning_content: part.delta }) : [];
      case 'tool-input-start': {
        const { id, toolName: name } = part;
        // Calls are numbered from 0 in the order they start. Later pieces name a call only by this
        // index, which lets the arguments of several calls mix in one stream.
        const index = calls.size;
        calls.set(id, { index, hasArguments: false });
        return delta({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' } }] });
      }
      case 'tool-input-delta':
        return callArguments(part.id, part.delta);
      // This part repeats the whole input. After '{"a":' and '1}' have been streamed, sending
      // '{"a":1}' again would leave the caller with arguments that don't parse.
      case 'tool-call':
        // A call without arguments streams none.
        return calls.get(part.toolCallId)?.hasArguments ? [] : callArguments(part.toolCallId, part.input);
      case 'finish':
        return [
          ...delta({}, finishReason(part)),
          // Callers who didn't ask for it may not know a piece without choices.
          ...(withUsage ? [{ ...head, choices: [], usage: usage(part) }] : []),
        ];
      default:
        return [];
    }
  };
}

/** The parts of a whole answer as one answer of the chat-completions protocol. */
export function toCompletion(model: unknown, parts: AnswerPart[]): object {
  const textOf = (type: 'text-delta' | 'reasoning-delta') =>
    parts.map(part => (part.type === type ? part.delta : '')).join('');
  const reasoning_content = textOf('reasoning-delta');
  const tool_calls = parts
    .filter(part => part.type === 'tool-call')
    .map(({ toolCallId: id, toolName: name, input }) => ({
      id,
      type: 'function',
      function: { name, arguments: input },
    }));
  // An answer of tool calls alone has null as its content, and empty reasoning or an empty list of
  // calls adds no member at all.
  const message = {
    role: 'assistant',
    content: textOf('text-delta') || null,
    ...(reasoning_content && { reasoning_content }),
    ...(tool_calls.length > 0 && { tool_calls }),
  };
  const finish = parts.find(part => part.type === 'finish');
  return {
    ...answerHead('chat.completion', model),
    choices: [{ index: 0, message, finish_reason: finish ? finishReason(finish) : 'stop' }],
    usage: finish && usage(finish),
  };
}

function answerHead(object: string, model: unknown) {
  return { id: `chatcmpl-${randomUUID()}`, object, created: Math.floor(Date.now() / 1000), model };
}

const finishReason = ({ finishReason: { unified } }: Finish) => FINISH_REASONS[unified] ?? 'stop';

/**
 * Counts that a vendor leaves out become 0. Cached and reasoning tokens are details and aren't
 * added to the total: 1200 in, 1000 of them cached, and 300 out make 1500.
 */
function usage({ usage: { inputTokens, outputTokens } }: Finish): object {
  const input = inputTokens.total ?? 0;
  const output = outputTokens.total ?? 0;
  return {
    prompt_tokens: input,
    completion_tokens: output,
    total_tokens: input + output,
    prompt_tokens_details: { cached_tokens: inputTokens.cacheRead ?? 0 },
    completion_tokens_details: { reasoning_tokens: outputTokens.reasoning ?? 0 },
  };
}
