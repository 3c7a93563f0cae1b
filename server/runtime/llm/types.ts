/** What a call for a model of the official channel is checked and metered by. */
export interface OfficialContext {
  keyHint: string | null;
  billingModel: string;
  endpointId: string;
  /** Without prices a model can't be called. */
  inputPrice?: number | null;
  outputPrice?: number | null;
  blocked: boolean;
}

/** A vendor's switch for reasoning; it takes the place of an effort level. */
export interface ThinkingSwitch {
  type: 'enabled' | 'disabled';
}

/** How one model is reached: what the model gateway makes of a model entry. */
export interface LlmCall {
  /** The path of the chat-completions protocol is appended to it. */
  baseUrl: string;
  /** The vendor's own address when `baseUrl` is the gateway's. */
  vendorUrl?: string;
  apiKey: string;
  model: string;
  /** Set only for models of the official channel; it makes the call a metered one. */
  official: OfficialContext | null;
  temperature?: number;
  reasoningEffort: string | null;
  thinking: ThinkingSwitch | null;
  maxTokens?: number;
  defaultHeaders?: Record<string, string>;
}

/** One streamed request: how the model is reached, and what it is asked. */
export interface LlmRequest extends LlmCall {
  messages: WireMessage[];
  /** An empty list sends no tools. */
  tools?: ToolSchema[];
  /** One signal may serve many successive calls. */
  signal?: AbortSignal;
}

export type LlmStreamChunk =
  | { type: 'content'; text: string }
  | { type: 'reasoning'; text: string }
  /** The name of a tool is known while its arguments may stream for long. */
  | { type: 'tool_call_pending'; name: string }
  /** All calls of the answer, once, after all text. */
  | { type: 'tool_calls'; toolCalls: ToolCall[] }
  | { type: 'done'; finishReason: string | null; usage: LlmUsage | null };

/** A model as those see it who ask it: given one request, the answer piece by piece. */
export type ModelStream = (request: LlmRequest) => AsyncIterable<LlmStreamChunk>;

export interface ToolCall {
  /** Empty when the model gave none. */
  id: string;
  name: string;
  /** JSON text as it was streamed, not parsed. */
  arguments: string;
}

/** The vendor's own figures, as received. */
export interface LlmUsage {
  prompt_tokens?: number;
  completion_tokens?: number;
  total_tokens?: number;
  completion_tokens_details?: { reasoning_tokens?: number };
  prompt_tokens_details?: { cached_tokens?: number };
  [member: string]: unknown;
}

/** A message of the chat-completions protocol. */
export interface WireMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string | ContentPart[] | null;
  tool_calls?: WireToolCall[];
  tool_call_id?: string;
  reasoning_content?: string;
}

/** The address of a picture is a data URL, or that of its file, which is read as the request leaves. */
export type ContentPart =
  { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string; detail?: string } };

export interface WireToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

/** A tool as the protocol describes it to the model; `parameters` is a JSON schema. */
export interface ToolSchema {
  type: 'function';
  function: { name: string; description?: string; parameters?: object };
}
