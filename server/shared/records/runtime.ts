/** A text of a persona file; one that looks like a number, a boolean or nothing is read as that. */
export type PersonaText = string | number | boolean | null;

/** An agent as its persona file describes it; what the file doesn't mention is missing. */
export interface AgentPersona {
  id?: PersonaText;
  name?: PersonaText;
  role?: PersonaText;
  goal?: PersonaText;
  /** Names of the built-in tools the agent may use; empty means all. */
  tools?: string[] | null;
  /** The agent's entry of the model list; without it the active model speaks. */
  llmId?: string | null;
  llm?: PersonaText;
  llmUrl?: PersonaText;
  llmApiKey?: PersonaText;
  llmProvider?: PersonaText;
  department?: PersonaText;
  allowDelegation?: boolean | null;
  maxIter?: number | null;
  memory?: boolean | null;
  allowScriptExecution?: 'allow_all' | 'disabled' | null;
  /** Size of the context window in tokens, in place of the model's own. */
  contextLength?: number | null;
  backstory: string;
  experience: string;
}

/** An agent as `GET /api/crewai/agents` lists it. */
export interface AgentRecord extends AgentPersona {
  id: string;
  status: 'busy' | 'idle';
  connected: true;
  framework: 'crewai';
}

export interface CrewTask {
  id: string;
  /** A member of the crew; empty when none was chosen. */
  agentId: string;
  /** Its first line stands for it where there is none. */
  title?: string;
  /** `{input}` stands for the user's message. */
  description: string;
  order: number;
  expectedOutput?: string;
}

export type CrewProcess = 'sequential' | 'hierarchical';
/** Whether a member joins every discussion or speaks only when named. */
export type SpeakMode = 'free' | 'mention';

export interface CrewDefinition {
  id: string;
  name: string;
  description: string;
  /** In speaking order. */
  agentIds: string[];
  tasks: CrewTask[];
  process: CrewProcess;
  managerAgentId: string | null;
  memory: boolean;
  maxIterations: number;
  planning: boolean;
  cache: boolean;
  memberSpeakModes: Record<string, SpeakMode>;
}

/** A crew as `GET /api/crewai/crews` lists it. */
export interface CrewRecord extends CrewDefinition {
  members: { id: string; name?: PersonaText; role?: PersonaText }[];
}

export interface McpServerEntry {
  id: string;
  name: string;
  /** `stdio`, `sse` or `http`; a missing one counts as `sse`. */
  transport?: string;
  /** For `sse` and `http`. */
  url?: string;
  headers?: Record<string, string>;
  /** For `stdio`, like `args`, `env` and `cwd`. */
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  cwd?: string;
  enabled?: boolean;
  /** Empty means every agent. */
  allowedAgents?: string[];
}

/** How an MCP server is doing, as far as the backend has had to do with it. */
export type McpServerState =
  | { status: 'starting' }
  | {
      status: 'ready';
      /** How many tools it offers. */
      tools: number;
      /** The agents whose model has no room for them. */
      leftOutFor?: string[];
      /** Tools whose parameters no model's provider would take. */
      unusable?: string[];
    }
  | {
      status: 'failed';
      reason: string;
      /** From when on it is tried again, in ISO 8601. */
      retryAt: string;
    };

export type SearchProvider = 'searxng' | 'tavily' | 'brave' | 'bing' | 'google_cse' | 'custom';

export interface SearchSource {
  id: string;
  name?: string;
  provider: SearchProvider;
  /** With the placeholder `{query}`, for providers without an endpoint of their own. */
  url?: string;
  /** "***" in answers of the API, like `authValue`. */
  apiKey?: string;
  enabled?: boolean;
  /** The search engine's id at Google. */
  cx?: string;
  method?: string;
  authType?: string;
  authKey?: string;
  authValue?: string;
  /** JSON text. */
  headers?: string;
  bodyTemplate?: string;
}

export interface WebSearchSettings {
  enabled?: boolean;
  /** On a failing source the next one is tried, unless this is false. */
  fallbackEnabled?: boolean;
  /** 5 when absent. */
  maxResults?: number;
  /** In the order in which they are tried. */
  sources?: SearchSource[];
  /** Left from the time of a single endpoint, like `apiKey`. */
  url?: string;
  apiKey?: string;
}

export interface SearchTemplate {
  provider: SearchProvider;
  name: string;
  /** The provider's own endpoint; null when the user enters one. */
  fixedUrl: string | null;
  needsKey: boolean;
}

/** The file `config/runtime.json`. */
export interface RuntimeConfig {
  crews?: CrewDefinition[];
  mcpServers?: McpServerEntry[];
  webSearch?: WebSearchSettings;
  resources?: Record<string, unknown>;
  scriptExecution?: Record<string, unknown>;
  /** An agent index from before the persona files. */
  agents?: { id?: string; llmApiKey?: string }[];
  [other: string]: unknown;
}
