/*
 * Turns the steps of a scripted answer into the streamed events of three chat protocols. Each
 * factory returns begin, step and end, to be called in that order, with step once for each entry.
 * Counters live in the closure of the factory, so every answer needs a fresh protocol, or its
 * numbering would go on from the last one. The end gets the whole script again, because usage and
 * the reason for stopping depend on all of it.
 */
import type { ModelRequest, ModelStep } from './modelServer.ts';

/** How one protocol writes a streamed answer: before, for each step, and after. */
export interface ModelProtocol {
  begin: (request: ModelRequest) => object[];
  /**
   * Gives an empty list for a step that puts nothing on the wire, such as a pause.
   */
  step: (step: ModelStep) => object[];
  /**
   * A string is sent as it stands, an object as JSON.
   */
  end: (steps: ModelStep[], request: ModelRequest) => (object | string)[];
}

export function openAi(): ModelProtocol {
  let calls = 0;
  const delta = (content: object, finish_reason: string | null = null) => [
    {
      id: 'chatcmpl-test',
      object: 'chat.completion.chunk',
      created: 1,
      choices: [{ index: 0, delta: content, finish_reason }],
    },
  ];
  return {
    begin: () => delta({ role: 'assistant', content: '' }),
    step: step => {
      if ('text' in step) return delta({ content: step.text });
      if ('reasoning' in step) return delta({ reasoning_content: step.reasoning });
      // The index is read before calls++ raises it, so both uses see the same number: the first
      // call has index 0 and the id call_1.
      if ('toolCall' in step) return delta({ tool_calls: [{ index: calls, ...openAiCall(step, calls++) }] });
      return 'chunk' in step ? [step.chunk] : [];
    },
    // A scripted finish wins over the reason derived from the calls. Usage follows in a chunk
    // without choices, and only if the request asked for it.
    end: (steps, request) => [
      ...delta({}, steps.find(step => 'finish' in step)?.finish ?? (calls > 0 ? 'tool_calls' : 'stop')),
      ...(request.body.stream_options?.include_usage ? [{ choices: [], usage: openAiUsage(steps) }] : []),
      '[DONE]',
    ],
  };
}

/**
 * Also serves the plain answer, where the index is the position among the calls. Arguments given
 * as a string pass unchanged, so a test can send malformed JSON.
 */
export function openAiCall(step: Extract<ModelStep, { toolCall: unknown }>, index: number): object {
  const { name, arguments: args, id = `call_${index + 1}` } = step.toolCall;
  return {
    id,
    type: 'function',
    function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
  };
}

/**
 * Every step counts as one token, pauses too: three steps give 3 and a total of 13.
 */
export function openAiUsage(steps: ModelStep[]): object {
  return { prompt_tokens: 10, completion_tokens: steps.length, total_tokens: 10 + steps.length };
}

/** Every step is a content block of its own. */
export function anthropic(): ModelProtocol {
  let index = 0;
  let calls = 0;
  const block = (content: object, ...deltas: object[]) => {
    const events = [
      { type: 'content_block_start', index, content_block: content },
      ...deltas.map(delta => ({ type: 'content_block_delta', index, delta })),
      { type: 'content_block_stop', index },
    ];
    // Moves on only after the events are built, since start, deltas and stop must share one index.
    index++;
    return events;
  };
  return {
    begin: ({ body: { model } }) => [
      {
        type: 'message_start',
        message: {
          id: 'msg_test',
          type: 'message',
          role: 'assistant',
          model,
          content: [],
          stop_reason: null,
          stop_sequence: null,
          usage: { input_tokens: 10, output_tokens: 1 },
        },
      },
    ],
    step: step => {
      if ('text' in step) return block({ type: 'text', text: '' }, { type: 'text_delta', text: step.text });
      if ('reasoning' in step) {
        return block(
          { type: 'thinking', thinking: '', signature: '' },
          { type: 'thinking_delta', thinking: step.reasoning },
          { type: 'signature_delta', signature: `signed:${step.reasoning}` },
        );
      }
      if ('toolCall' in step) {
        // The counter rises only where the script gives no id.
        const { name, arguments: args, id = `toolu_${++calls}` } = step.toolCall;
        const partial_json = typeof args === 'string' ? args : JSON.stringify(args);
        return block({ type: 'tool_use', id, name, input: {} }, { type: 'input_json_delta', partial_json });
      }
      return 'chunk' in step ? [step.chunk] : [];
    },
    end: steps => [
      {
        type: 'message_delta',
        delta: {
          stop_reason: steps.some(step => 'toolCall' in step) ? 'tool_use' : 'end_turn',
          stop_sequence: null,
        },
        usage: { output_tokens: steps.length },
      },
      { type: 'message_stop' },
    ],
  };
}

export function gemini(): ModelProtocol {
  const candidate = (part: object, finish: object = {}) => ({
    candidates: [{ index: 0, content: { role: 'model', parts: [part] }, ...finish }],
  });
  return {
    begin: () => [],
    step: step => {
      if ('text' in step) return [candidate({ text: step.text })];
      if ('reasoning' in step) return [candidate({ text: step.reasoning, thought: true })];
      if ('toolCall' in step) {
        // Arguments go out as given, not as JSON text, and a scripted id is dropped.
        const { name, arguments: args } = step.toolCall;
        return [candidate({ functionCall: { name, args }, thoughtSignature: `signed:${name}` })];
      }
      return 'chunk' in step ? [step.chunk] : [];
    },
    end: steps => [
      {
        ...candidate({ text: '' }, { finishReason: 'STOP' }),
        usageMetadata: {
          promptTokenCount: 10,
          candidatesTokenCount: steps.length,
          totalTokenCount: 10 + steps.length,
        },
      },
    ],
  };
}
