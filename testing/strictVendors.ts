/*
 * Describes model vendors by the wire format they speak and by a check that turns a request body
 * into an error answer, or into null when it may pass. A check keeps nothing between requests: it
 * judges the whole message history that the body carries. Where it has several rules, the first
 * one broken decides the answer, so their order shows in the tests. Most differences lie in
 * `refuse`, while `ollama` changes the chunks of the answer instead. The last lookup table offers
 * them by name.
 */
import { anthropic, gemini, type ModelProtocol, openAi } from './modelProtocols.ts';
import type { ModelAnswer } from './modelServer.ts';

/** A vendor that refuses what the real one refuses, in its own words. */
export interface StrictVendor {
  /** The provider prefix of its models. */
  provider: string;
  /** As the model list has it, if that matters. */
  model?: string;
  /**
   * A function, so that a vendor can build a protocol and replace one member of it, as `ollama`
   * does with `step`.
   */
  protocol: () => ModelProtocol;
  /** The refusal of a request, or null. */
  refuse: (body: any) => ModelAnswer | null;
}

const groq: StrictVendor = {
  provider: 'groq',
  protocol: openAi,
  refuse: ({ messages }) => {
    // Presence counts, not content: an empty `reasoning_content` is refused too. If the third
    // message is the first to have it, the text names `messages.2`.
    const at = messages.findIndex((message: any) => 'reasoning_content' in message);
    if (at < 0) return null;
    const place = `'messages.${at}' : `;
    return refusal(
      `${place}for 'role:assistant' the following must be satisfied[(${place}property 'reasoning_content' is unsupported)]`,
    );
  },
};

const mistral: StrictVendor = {
  provider: 'mistral',
  protocol: openAi,
  refuse: ({ messages, stream_options }) => {
    // Builds the path to the unwanted member: `extra('messages', 2, 'assistant',
    // 'reasoning_content')` gives a `loc` of `body`, `messages`, 2, `assistant`,
    // `reasoning_content`.
    const extra = (...loc: (string | number)[]): ModelAnswer => ({
      status: 422,
      body: {
        detail: [{ type: 'extra_forbidden', loc: ['body', ...loc], msg: 'Extra inputs are not permitted' }],
      },
    });
    if (stream_options) return extra('stream_options');
    const at = messages.findIndex((message: any) => 'reasoning_content' in message);
    if (at >= 0) return extra('messages', at, 'assistant', 'reasoning_content');

    // Takes the ids of calls and of results alike, so a bad one is found on either side.
    const ids = messages.flatMap((message: any) => [
      ...(message.tool_calls ?? []).map((call: any) => call.id),
      ...(message.tool_call_id ? [message.tool_call_id] : []),
    ]);
    // `call_1` fails twice: by its underscore and by its six characters.
    const badId = ids.find((id: string) => !/^[a-zA-Z0-9]{9}$/.test(id));
    if (badId) return refusal(`Tool call id was ${badId} but must be a-z, A-Z, 0-9, with a length of 9.`);
    for (const [index, { role, content, tool_calls: calls }] of messages.entries()) {
      // The first message has none before it, so it may have any role. Any other role that
      // precedes a message must be a key of `MISTRAL_ORDER`, or the lookup throws.
      const before = messages[index - 1]?.role;
      if (before && !MISTRAL_ORDER[before]!.includes(role)) {
        return refusal(`Unexpected role '${role}' after role '${before}'`);
      }
      if (role === 'assistant' && !content && !calls?.length) {
        return refusal('Assistant message must have either content or tool_calls, but not none.');
      }
    }
    // Needs at least one message. A history that ends with the assistant or with instructions is
    // refused.
    const last = messages.at(-1).role;
    return ['user', 'tool'].includes(last)
      ? null
      : refusal(
          `Expected last role User or Tool (or Assistant with prefix True) for serving but got ${last}`,
        );
  },
};

/** Passes on to the same vendor, whose refusals have to be learnt here, and knows its models by their full names. */
const aggregator: StrictVendor = {
  ...mistral,
  provider: 'openai',
  model: 'openai/mistral/m-1',
  // The name arrives without the `openai/` of `model` above. A wrong name is answered first and
  // hides whatever else is wrong with the request.
  refuse: body =>
    body.model === 'mistral/m-1' ? mistral.refuse(body) : refusal(`${body.model} is not a valid model ID`),
};

/**
 * Which roles may follow each role. After `tool` there is no `user`: the assistant has to answer
 * the results first. It can stand below its user because it is read only when a request is
 * checked.
 */
const MISTRAL_ORDER: Record<string, string[]> = {
  system: ['system', 'user', 'assistant'],
  user: ['system', 'user', 'assistant'],
  assistant: ['user', 'assistant', 'tool'],
  tool: ['tool', 'assistant'],
};

const geminiVendor: StrictVendor = {
  provider: 'gemini',
  protocol: gemini,
  refuse: ({ contents }) => {
    // An index past either end counts as 0, which lets the loop look at neighbours without
    // checking bounds.
    const count = (index: number, member: string) =>
      (contents[index]?.parts ?? []).filter((part: any) => part[member]).length;
    for (const [index, { role, parts }] of contents.entries()) {
      if (parts.length === 0) return refusal('contents.parts must not be empty.');
      const calls = count(index, 'functionCall');
      // A call in the very first turn is refused as well, since nothing comes before it.
      if (calls > 0 && contents[index - 1]?.role !== 'user') {
        return refusal(
          'Please ensure that function call turn comes immediately after a user turn or after a function response turn.',
        );
      }
      // Compares each turn with the next one, in both directions: two calls followed by one
      // response fail, and so do responses after a turn without calls. Calls in the last turn fail
      // too, as their responses count as 0.
      if (calls !== count(index + 1, 'functionResponse') || (role === 'user' && calls > 0)) {
        return refusal(
          'Please ensure that the number of function response parts is equal to the number of function call parts of the function call turn.',
        );
      }
    }
    return null;
  },
};

const anthropicVendor: StrictVendor = {
  provider: 'anthropic',
  protocol: anthropic,
  refuse: ({ messages, thinking, tools = [] }) => {
    if (tools.some((tool: any) => 'eager_input_streaming' in tool)) {
      return refusal('tools.0.custom.eager_input_streaming: Extra inputs are not permitted');
    }
    const typed = (index: number, type: string) =>
      (messages[index]?.content ?? []).filter((block: any) => block.type === type);
    const isToolResult = (message: any) => message.content[0]?.type === 'tool_result';
    // Finds where the current turn starts: the last user message that does not open with a tool
    // result. For question, call, result, call, result this is 0, so both calls belong to the
    // turn. With no such message it is -1, and all messages belong to it.
    const turnBegins = messages.findLastIndex(
      (message: any) => message.role === 'user' && !isToolResult(message),
    );
    for (const [index, { role, content }] of messages.entries()) {
      // Even positions belong to the user, so the history must also start with one.
      if (role !== ['user', 'assistant'][index % 2]) return refusal('messages: roles must alternate');
      if (content.some((block: any) => block.type === 'text' && !block.text.trim())) {
        return refusal('messages: text content blocks must be non-empty');
      }
      const calls = typed(index, 'tool_use').map((block: any) => block.id);
      const results = typed(index + 1, 'tool_result').map((block: any) => block.tool_use_id);
      // The ids must match in order too: `a,b` against `b,a` is refused. A result without a call
      // before it fails likewise, as an empty string differs from its id.
      if (calls.join() !== results.join()) {
        return refusal('`tool_use` ids were found without `tool_result` blocks immediately after');
      }
      // A request that leaves `thinking` out counts as thinking. Calls from before the current
      // turn are exempt.
      const mustThink = thinking?.type !== 'disabled' && index > turnBegins && calls.length > 0;
      if (mustThink && content[0].type !== 'thinking') {
        return refusal(
          `messages.${index}.content.0.type: Expected \`thinking\` or \`redacted_thinking\`, but found \`${content[0].type}\`.`,
        );
      }
    }
    return null;
  },
};

/** Gives all calls of an answer the same index, and refuses nothing. */
const ollama: StrictVendor = {
  provider: 'ollama',
  protocol: () => {
    const protocol = openAi();
    return {
      ...protocol,
      step: step => {
        const chunks: any[] = protocol.step(step);
        // Changes the chunks in place; those without choices or calls are passed over. Two calls
        // with index 0 and 1 both leave with 0, so the index no longer tells them apart.
        for (const call of chunks.flatMap(chunk => chunk.choices?.[0]?.delta.tool_calls ?? []))
          call.index = 0;
        return chunks;
      },
    };
  },
  refuse: () => null,
};

/** Wants to see again what it thought before. */
const deepSeek: StrictVendor = {
  provider: 'openai',
  protocol: openAi,
  refuse: ({ messages }) =>
    messages.some((message: any) => message.role === 'assistant' && !message.reasoning_content)
      ? refusal('The `reasoning_content` in the thinking mode must be passed back to the API.')
      : null,
};

/**
 * Only position 0 is in time: a second system message right after the first is already late.
 */
const hasLateInstructions = ({ messages }: any): boolean =>
  messages.some(({ role }: any, at: number) => role === 'system' && at > 0);

/** Knows one message of instructions. */
const miniMax: StrictVendor = {
  provider: 'minimax',
  protocol: openAi,
  refuse: body => (hasLateInstructions(body) ? refusal('invalid params, invalid chat setting (2013)') : null),
};

const kimi: StrictVendor = {
  provider: 'moonshot',
  protocol: openAi,
  refuse: ({ messages }) => {
    // A message with calls may be empty. Text of spaces alone counts as empty, as does null, but
    // content in the form of an array passes, even without elements.
    const at = messages.findIndex(
      ({ role, content, tool_calls: calls }: any) =>
        role === 'assistant' && !calls?.length && !(typeof content === 'string' ? content.trim() : content),
    );
    return at < 0
      ? null
      : refusal(`Invalid request: the message at position ${at} with role 'assistant' must not be empty`);
  },
};

/** Models on the user's own computer, whose server fills in the template that comes with the model. */
const qwenTemplate: StrictVendor = {
  provider: 'openai',
  protocol: openAi,
  refuse: body => {
    // Checked before the search for a user message, so a history with both faults gets this
    // answer.
    if (hasLateInstructions(body)) return templateError('System message must be at the beginning.');
    return body.messages.some(({ role }: any) => role === 'user')
      ? null
      : templateError('No user query found in messages.');
  },
};

const mistralTemplate: StrictVendor = {
  provider: 'openai',
  protocol: openAi,
  refuse: ({ messages }) => {
    const talk = messages.slice(messages[0].role === 'system' ? 1 : 0);
    const ids = talk.flatMap(({ tool_calls: calls = [] }: any) => calls.map((call: any) => call.id));
    // Leaves results and the messages that call tools out of the count: user, call, tool,
    // assistant is judged as user, assistant, and passes.
    const isCounted = ({ role, tool_calls: calls }: any) => role !== 'tool' && !calls?.length;
    if (!takesTurns(talk.filter(isCounted))) {
      return templateError(
        'After the optional system message, conversation roles must alternate user and assistant roles except for tool calls and results.',
      );
    }
    // Only the length is compared, and a talk without calls passes.
    return ids.every((id: string) => id.length === 9)
      ? null
      : templateError('Tool call IDs should be alphanumeric strings with length 9!');
  },
};

/** Knows no tools: their results come as the user's words. Its server has begun to stream when it sees the template fail. */
const gemmaTemplate: StrictVendor = {
  provider: 'openai',
  protocol: openAi,
  refuse: ({ messages }) => {
    const talk = messages.slice(messages[0].role === 'system' ? 1 : 0);
    const message = 'Conversation roles must alternate user/assistant/user/assistant/...';
    // Nothing is left out here, so a `tool` message takes a user's place: user, assistant, tool,
    // assistant passes, but two results in a row do not.
    return takesTurns(talk) ? null : [{ chunk: { error: { message } } }];
  },
};

/**
 * The assistant must stand at the odd positions and nowhere else. Any other role will do at the
 * even ones, and an empty talk passes.
 */
const takesTurns = (talk: { role: string }[]): boolean =>
  talk.every(({ role }, at) => (role === 'assistant') === (at % 2 === 1));

function templateError(message: string): ModelAnswer {
  return { status: 500, body: { error: { code: 500, message, type: 'server_error' } } };
}

/**
 * The keys tell apart vendors that share the provider `openai`, such as `deepSeek` and
 * `qwenTemplate`.
 */
export const strictVendors = {
  groq,
  aggregator,
  mistral,
  anthropic: anthropicVendor,
  gemini: geminiVendor,
  ollama,
  deepSeek,
  miniMax,
  kimi,
  qwenTemplate,
  mistralTemplate,
  gemmaTemplate,
};

function refusal(message: string): ModelAnswer {
  return { status: 400, body: { error: { message, type: 'invalid_request_error' } } };
}
