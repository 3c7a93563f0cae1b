import type { AgentPersona } from '../../../shared/records/runtime.ts';
import { quotable } from '../../../shared/rules/text/oneLine.ts';
import { workspaceSection } from '../../agents/index.ts';
import { currentTime } from './currentTime.ts';
import { buildCapabilityPlaybooks } from './playbooks.ts';

export const GENERIC_PROMPT = '你是一个乐于助人的助手。';

/** A crew may name a member whose persona file is gone; then only its id and name are known. */
export type KnownAgent = Partial<AgentPersona>;

/** The system prompt of an agent's turn in a crew. */
export function buildAgentSystemPrompt(
  agent: KnownAgent | null,
  { crewName, toolNames = [] }: { crewName?: string; toolNames?: string[] } = {},
): string {
  if (!agent) return GENERIC_PROMPT;
  return [
    identity(agent),
    agent.experience && `经验：\n${agent.experience}`,
    crewName && crewRules(crewName),
    agent.id && workspaceSection(String(agent.id)),
    buildCapabilityPlaybooks(toolNames),
    `\n${currentTime()}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** Who the agent is and what it works for. */
export function identity({ role, name, goal, backstory }: KnownAgent): string {
  return [
    `你是 ${role || name || '助手'}。`,
    goal && `目标：${goal}`,
    backstory?.trim() && `背景：\n${backstory.trim()}`,
  ]
    .filter(Boolean)
    .join('\n');
}

const crewRules = (crewName: string) => `你正在项目组「${quotable(crewName)}」的讨论现场。规则：
- 讨论记录中的每条发言都以「名字: 内容」的形式呈现，你能看到所有人的发言。
- 围绕交给你的发言角度（focus）用用户的语言给出专业见解，简明扼要，不重复别人说过的内容。
- 可以赞同、补充或质疑前面的发言。
- 可以使用工具（查询业务地图、读取文件、搜索）为你的观点提供依据。`;
