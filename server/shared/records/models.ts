export type ReasoningEffort = 'minimal' | 'low' | 'medium' | 'high' | 'xhigh' | 'max' | 'none';

/** One model of the user's list: how it is reached and what is asked of it. */
export interface LlmEntry extends OfficialFields {
  /** The gateway routes by it. */
  id: string;
  name: string;
  /** The gateway's provider prefix, such as `openai`; counts only when `model` carries none of its own. */
  provider?: string;
  /** The model's name, bare or behind a provider prefix and a slash. */
  model: string;
  /** Empty means the provider's usual endpoint. */
  baseUrl?: string;
  /** "***" in answers of the API. */
  apiKey?: string;
  temperature?: number;
  /** Most tokens of an answer; the model catalogue has the default. */
  maxTokens?: number;
  /** Size of the context window in tokens; the model catalogue has the default. */
  contextLength?: number;
  reasoningEffort?: ReasoningEffort;
  /** The switch of models that know thinking only as on or off. */
  thinkingEnabled?: boolean;
  /** Further HTTP headers for the vendor. */
  defaultHeaders?: Record<string, string>;
  /** Only in answers of the API: how the last connection test ended. */
  lastTestFailed?: boolean;
}

/** What only the server writes, for models of the official channel. */
export interface OfficialFields {
  officialChannel?: boolean;
  billingModel?: string;
  /** Says which of the channel's keys the model uses; the key itself is kept by the channel. */
  keyHint?: string | null;
  endpointId?: string;
  inputPrice?: number | null;
  outputPrice?: number | null;
  officialBlocked?: boolean;
  /** The channel no longer offers the model. */
  officialMissing?: boolean;
}

/** The file `config/models.json`. */
export interface ModelsConfig {
  version?: number;
  /** From 2 on, `provider` means the gateway's provider prefix. */
  formatVersion?: number;
  llms?: LlmEntry[];
  activeLlmId?: string | null;
  /** A copy of the active entry for older clients. */
  llm?: Partial<LlmEntry>;
}

/** The answer of a connection test. */
export interface ModelTestResult {
  success: boolean;
  /** What the model said. */
  response?: string;
  error?: string;
  lastTestFailed?: boolean;
}

/** What the catalogue knows of one model. */
export interface ModelCapabilities {
  litellm_provider?: string;
  mode?: string;
  max_input_tokens?: number;
  max_output_tokens?: number;
  supports_vision?: boolean;
  supports_function_calling?: boolean;
  supports_tool_choice?: boolean;
  supports_reasoning?: boolean;
  supports_minimal_reasoning_effort?: boolean;
  supports_low_reasoning_effort?: boolean;
  supports_xhigh_reasoning_effort?: boolean;
  supports_max_reasoning_effort?: boolean;
  supports_none_reasoning_effort?: boolean;
}

/** From model name, bare or behind a provider prefix, to what the model can do. */
export type ModelRegistry = Record<string, ModelCapabilities>;

/** A vendor that the settings screen offers for a new model. */
export interface VendorPreset {
  vendor: string;
  provider: string;
  baseUrl: string;
  /** The provider under which the registry lists the vendor's models. */
  registryProvider: string;
}

export interface ModelCatalog {
  registry: ModelRegistry;
  presets: VendorPreset[];
  sources: { registry: 'bundled' | 'cache' | 'remote'; presets: 'bundled' };
  /** When the registry was last fetched, in ISO 8601. */
  updatedAt: string | null;
}

/** One chat model as the settings screen offers it. */
export interface CatalogModel {
  /** Bare, or behind a provider prefix and a slash. */
  model: string;
  provider: string;
  contextLength: number | null;
  maxTokens: number | null;
  vision: boolean;
  reasoning: boolean;
  tools: boolean;
  /** Whether thinking has levels, is a switch, or isn't there. */
  reasoningStyle: 'effort' | 'toggle' | 'unsupported';
  /** Lowest first. */
  reasoningEfforts: ReasoningEffort[];
  /** Thinking can be turned off with the level `none`. */
  supportsNone: boolean;
}

/** The answer of `GET /api/llm-registry`. */
export interface CatalogAnswer {
  models: CatalogModel[];
  presets: VendorPreset[];
  catalog: Pick<ModelCatalog, 'sources' | 'updatedAt'>;
}
