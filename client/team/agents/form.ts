import type { AgentPersona, AgentRecord, PersonaText } from '../../../server/shared/records/runtime.ts';
import { MASK } from '../../../server/shared/rules/mask.ts';
import { UNWRITTEN } from '../../../server/shared/rules/unwritten.ts';
import { changesOf } from '../../shared/editing/changes.ts';

/** The choice of an agent that carries a model of its own instead of naming one of the model list. */
export const LEGACY_MODEL = '__legacy__';

/** An agent while it is edited: all texts, as the controls hold them. */
export interface AgentForm {
  name: string;
  role: string;
  goal: string;
  /** Separated by commas. */
  tools: string;
  contextLength: number | '';
  /** An entry of the model list, `LEGACY_MODEL`, or empty to follow the global choice. */
  llmId: string;
  llm: string;
  llmUrl: string;
  llmApiKey: string;
  llmProvider: string;
  backstory: string;
  experience: string;
  allowScriptExecution: NonNullable<AgentPersona['allowScriptExecution']>;
}

/** The form for an agent, or for a new one. */
export function toAgentForm(agent: Partial<AgentRecord> = {}): AgentForm {
  const form = {
    name: text(agent.name),
    role: text(agent.role),
    goal: text(agent.goal),
    tools: Array.isArray(agent.tools) ? agent.tools.join(', ') : '',
    contextLength: agent.contextLength || ('' as const),
    llmId: text(agent.llmId),
    llm: text(agent.llm),
    llmUrl: text(agent.llmUrl),
    llmApiKey: text(agent.llmApiKey),
    llmProvider: text(agent.llmProvider),
    backstory: section(agent.backstory),
    experience: section(agent.experience),
    allowScriptExecution: agent.allowScriptExecution || 'allow_all',
  };
  if (!form.llmId && hasOwnModel(form)) form.llmId = LEGACY_MODEL;
  return form;
}

export function hasOwnModel({ llmId, llm, llmUrl, llmProvider }: AgentForm): boolean {
  return llmId === LEGACY_MODEL || Boolean(llm || llmUrl || llmProvider);
}

/** The first thing that is missing, as the key of the text that asks for it. */
export function findAgentProblem(form: AgentForm): string | undefined {
  if (!form.name.trim()) return 'fillName';
  if (!form.role.trim()) return 'fillRole';
  if (!form.goal.trim()) return 'fillGoal';
  if (!form.backstory.trim()) return 'fillBackstory';
}

/** What is sent to the backend; a stored key stays as long as its field is missing. */
export function toAgentFields(form: AgentForm): Partial<AgentPersona> {
  const isOwn = form.llmId === LEGACY_MODEL;
  const own = (value: string) => (isOwn && value) || null;
  const keepsKey = isOwn && (!form.llmApiKey || form.llmApiKey === MASK);
  return {
    name: form.name,
    role: form.role,
    goal: form.goal,
    tools: form.tools
      .split(/[,，]/)
      .map(tool => tool.trim())
      .filter(Boolean),
    contextLength: Number(form.contextLength) > 0 ? Number(form.contextLength) : null,
    llmId: isOwn ? null : form.llmId || null,
    llm: own(form.llm),
    llmUrl: own(form.llmUrl),
    ...(!keepsKey && { llmApiKey: own(form.llmApiKey) }),
    llmProvider: own(form.llmProvider),
    backstory: form.backstory,
    experience: form.experience,
    allowScriptExecution: form.allowScriptExecution,
  };
}

/** What the user has changed of an agent; a key that is no longer used goes with its model. */
export function agentChanges(form: AgentForm, before: AgentForm): Partial<AgentPersona> {
  return changesOf(toAgentFields(form), { llmApiKey: before.llmApiKey, ...toAgentFields(before) });
}

/** A name such as "42" comes as a number. */
function text(value?: PersonaText): string {
  return String(value ?? '');
}

const section = (value = ''): string => (Object.values(UNWRITTEN).includes(value) ? '' : value);
