import { isRecord } from '../../shared/isRecord.ts';
import type { Plandeck } from '../../shared/records/plandecks.ts';
import type { AgentPersona } from '../../shared/records/runtime.ts';
import { Refusal } from '../../shared/refusal.ts';
import { ToolFailure } from '../session/toolRegistry.ts';
import type { ToolDefinition } from '../session/types.ts';
import type { SubagentService } from './agents/subagentTypes.ts';
import type { AgentApps } from './apps/types.ts';
import type { ChatBrowsers } from './browser/types.ts';
import type { AgentConnectors } from './connectors/types.ts';
import type { AgentFiles } from './files/types.ts';
import { withWay } from './findIds.ts';
import type { SendMessage, TriggerService } from './hooks/types.ts';
import type { AgentDocuments, AgentLibraries, AgentMemory } from './knowledge/types.ts';
import type { AgentMail } from './mail/types.ts';
import type { KnowledgeScope, MapService, NodeKnowledge, TableService } from './map/types.ts';

/** What tools reach in the services, which stand above them and are handed to them at the start. */
export interface ToolServices {
  subagents: SubagentService;
  updatePlandeck: (id: string, fields: Partial<Plandeck>) => Plandeck;
  triggers: TriggerService;
  send: SendMessage;
  mail: AgentMail;
  memory: AgentMemory;
  documents: AgentDocuments;
  libraries: AgentLibraries;
  files: AgentFiles;
  map: MapService;
  tables: TableService;
  nodeKnowledge: NodeKnowledge;
  connectors: AgentConnectors;
  apps: AgentApps;
  browsers: ChatBrowsers;
}

/** Whose tools are made. */
export interface ToolOwner {
  /** The bare id. */
  agentId: string;
  agent: AgentPersona | null;
  /** The run at a node of the business map that the turn works for. */
  scope?: KnowledgeScope | null;
}

export interface BuiltinTool extends ToolDefinition {
  /**
   * Who gets the tool; everybody when absent. `listed`: agents whose tool list names it, and those without a
   * list. `scripts`: agents that may run scripts. `search`: everybody while web search is on, and agents that
   * list it; `run`: agents whose turn works for a run at a node.
   */
  gate?: 'listed' | 'scripts' | 'search' | 'run';
  /** Arguments that it takes beside those of its schema. */
  alsoTakes?: string[];
  /** Whether the result would be the same without an argument that it doesn't have. */
  ignores?: (name: string, value: unknown) => boolean;
  /** Null takes something away; elsewhere it says that an argument is left out. */
  nullRemoves?: true;
  /** What to do instead, told with the refusal of such an argument. */
  instead?: string;
}

/** What a turn is about. */
export interface TurnSubject {
  /** What the agent was told. */
  text: string;
  /** The same of earlier messages that it still sees. */
  earlierText?: string;
  /** The tools that it has called in the part of the conversation that it sees. */
  usedTools: ReadonlySet<string>;
  /** The job at whose step it works. */
  jobId?: string | null;
  /** The node of the business map for which it works. */
  nodeId?: string | null;
}

/**
 * The tools of one family by name, made anew for every turn. Some models have no room for all families: those that are
 * of no use go first, then the last of the list.
 */
export interface ToolFamily {
  (owner: ToolOwner & ToolServices): Record<string, BuiltinTool>;
  /** Whether the user has switched on and set up what the tools are for; always when absent. */
  isOfUse?: (services: ToolServices) => boolean;
  /** Whether a turn can't do without them, so that they never go. */
  isNeeded?: (subject: TurnSubject) => boolean;
}

type Properties = Record<string, object>;

interface Parameters {
  type: 'object';
  properties: Properties;
  required?: string[];
}

/** The JSON schema of a tool's arguments. */
export function parameters(required: Properties, optional: Properties = {}): Parameters {
  const names = Object.keys(required);
  const properties = { ...required, ...optional };
  return { type: 'object', properties, ...(names.length > 0 && { required: names }) };
}

/** Refuses names that there aren't: what they were to say would be left out, under "done". */
export function refuseUnknown(
  given: string[],
  known: readonly string[],
  { whose, listed, advice = '' }: { whose: string; listed: string; advice?: string },
): void {
  const unknown = given.filter(name => !known.includes(name));
  if (unknown.length === 0) return;
  const refusal = `${whose} no ${unknown.join(', ')}. ${listed} ${known.join(', ')}. ${advice}`;
  throw new ToolRefusal(refusal.trimEnd());
}

/** Said of a tool that replaces a whole text, or adds to its end, these ask for what it does anyway. */
const isUsual =
  (appends: boolean) =>
  (name: string, value: unknown): boolean => {
    if (name === 'append') return yesOrNo(value) === appends;
    if (name === 'overwrite') return yesOrNo(value) === !appends;
    if (name === 'mode')
      return (appends ? /^a(ppend)?$/i : /^(w|write|overwrite|replace)$/i).test(textOf(value));
    return (
      /^(create|make)_(parents|(parent_)?(dirs|directories|folders))$/.test(name) && yesOrNo(value) === true
    );
  };
export const isUsualWhenReplacing = isUsual(false);
export const isUsualWhenAppending = isUsual(true);

/** What is said about a command says nothing to it, and nothing is asked for by an empty folder or `background: false`. */
export const isSaidOfCommand = (name: string, value: unknown): boolean =>
  !value || /^(description|timeout(_?(ms|seconds))?)$/.test(name);

/** How many results are wanted, by the names that it has elsewhere. */
export const isCount = (name: string): boolean => /^(limit|count|top_?k|(max|num)_?results)$/i.test(name);

export const TEXT = { type: 'string' };
export const NUMBER = { type: 'number' };
export const FLAG = { type: 'boolean' };

/** A refusal in words that help the model to do better; it is answered as "Error: …". */
export class ToolRefusal extends Error {
  override name = 'ToolRefusal';
}

/** Does what a tool is for, and tells a failure in words that the model reads and goes on from. */
export async function answer(failure: string, work: () => string | Promise<string>): Promise<string> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof ToolFailure) throw error;
    const isRefusal = error instanceof ToolRefusal || error instanceof Refusal;
    throw new ToolFailure(withWay(`${isRefusal ? 'Error' : failure}: ${(error as Error).message}`));
  }
}

/** As `answer` does it; what a service refuses is told with what was tried. */
export function attempt(failure: string, work: () => string | Promise<string>): Promise<string> {
  return answer(failure, async () => {
    try {
      return await work();
    } catch (error) {
      throw error instanceof ToolRefusal ? error : new Error((error as Error).message, { cause: error });
    }
  });
}

/** "true" and "false" as text are these values. */
export function yesOrNo(value: unknown): unknown {
  const word = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return word === 'true' ? true : word === 'false' ? false : value;
}

/** The same for some members of an object in JSON; whatever else there is stays as it is. */
export const withFlags =
  (...names: string[]) =>
  (item: unknown): unknown =>
    isRecord(item)
      ? Object.fromEntries(
          Object.entries(item).map(([name, value]) => [name, names.includes(name) ? yesOrNo(value) : value]),
        )
      : item;

/** An argument that is to be written down. Models send JSON content now and then as the value itself. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}
