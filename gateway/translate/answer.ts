import type { AnswerPart } from './libraries.ts';

type Finish = Extract<AnswerPart, { type: 'finish' }>;

const FINISH_REASONS: Partial<Record<Finish['finishReason']['unified'], string>> = {
  length: 'length',
  'tool-calls': 'tool_calls',
  'content-filter': 'content_filter',
};

/** Answers a function that turns the parts of one answer into pieces of the chat-completions protocol. */
export function answerTranslator(model: unknown): (part: AnswerPart) => object[] {
  const calls = new Map<string, { index: number; hasArguments: boolean }>();
  const piece = (members: object) => ({ object: 'chat.completion.chunk', model, ...members });
  const delta = (content: object) => [
    piece({ choices: [{ index: 0, delta: content, finish_reason: null }] }),
  ];
  const callArguments = (id: string, text: string) => {
    const call = calls.get(id);
    if (!call || !text) return [];
    call.hasArguments = true;
    return delta({ tool_calls: [{ index: call.index, function: { arguments: text } }] });
  };

  return part => {
    switch (part.type) {
      case 'text-delta':
        return delta({ content: part.delta });
      case 'reasoning-delta':
        return part.delta ? delta({ reasoning_content: part.delta }) : [];
      case 'tool-input-start': {
        const { id, toolName: name } = part;
        const index = calls.size;
        calls.set(id, { index, hasArguments: false });
        return delta({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' } }] });
      }
      case 'tool-input-delta':
        return callArguments(part.id, part.delta);
      case 'tool-call':
        // A call without arguments streams none.
        return calls.get(part.toolCallId)?.hasArguments ? [] : callArguments(part.toolCallId, part.input);
      case 'finish':
        return [
          piece({
            choices: [
              { index: 0, delta: {}, finish_reason: FINISH_REASONS[part.finishReason.unified] ?? 'stop' },
            ],
          }),
          piece({ choices: [], usage: usage(part) }),
        ];
      default:
        return [];
    }
  };
}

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
