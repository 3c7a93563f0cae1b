/** An execution template: what one agent does, step by step, and with what. */
export interface Plandeck {
  id: string;
  name: string;
  description: string;
  /** The bare id of the agent that carries it out; empty when none is chosen. */
  agent: string;
  /** It need not be in the list of categories. */
  category: string;
  tags: string[];
  version: string;
  resources: PlandeckResource[];
  workflow: PlandeckStep[];
  conventions: PlandeckConventions;
  /** What a mini app asks its user for. */
  appInputs: PlandeckAppInput[];
  /** Dates as `YYYY-MM-DD` in UTC; a card that began as a Markdown file has neither, nor a task count. */
  createdAt?: string;
  updatedAt?: string;
  taskCount?: number;
  /** SHA-256 of the Markdown that this record reflects: another one means that the file was edited. */
  mdHash?: string;
}

/** Something that the work needs; a text is a mention in one line. */
export type PlandeckResource =
  string | { name: string; type: string; source: string; path: string; purpose: string };

export interface PlandeckStep {
  index: number;
  name: string;
  description: string;
  action?: string;
  tool?: string;
  input?: string;
  output?: string;
  checkpoint?: string;
}

export interface PlandeckConventions {
  input: ConventionBlock;
  output: ConventionBlock;
  errorHandling: ConventionBlock;
}

/** Groups of labels with their content; plain prose stays a text. */
export type ConventionBlock = Record<string, string>[] | string;

export interface PlandeckAppInput {
  key: string;
  label: string;
  type: 'text' | 'textarea' | 'select';
  required: boolean;
  /** Only of a `select`. */
  options?: string[];
}

/** What lists show of a card. */
export type PlandeckSummary = Pick<
  Plandeck,
  'id' | 'name' | 'description' | 'agent' | 'category' | 'tags' | 'version' | 'resources' | 'workflow'
> & { updatedAt?: string; taskCount: number };

export interface PlandeckEvents {
  plandeck_created: { id: string; name: string };
  /** An agent's change tells the name only when it is new. */
  plandeck_updated: { id: string; name?: string };
  plandeck_deleted: { id: string };
}
