import { createRuntime } from '../../../runtime/session/runtimeContext.ts';
import { askApproval } from '../../../runtime/session/toolRegistry.ts';
import type { RuntimeContext } from '../../../runtime/session/types.ts';
import type { SubagentRun, SubagentStatus } from '../../../runtime/tools/agents/subagentTypes.ts';
import { runTurn } from '../../../runtime/turn/index.ts';
import type { TurnOptions, TurnResult } from '../../../runtime/turn/types.ts';
import { AGENT_MAX_ITERATIONS } from '../../../shared/rules/limits.ts';
import { workspaceSection } from '../../agents/index.ts';
import { currentTime } from '../prompt/currentTime.ts';
import { buildCapabilityPlaybooks } from '../prompt/playbooks.ts';

/** Sub-agents have none of their own. */
const SUBAGENT_TOOLS = ['spawn_agent', 'wait_for_subagents'];

/** Its agent speaks with the user, and has written the task. */
const LANGUAGE = `
[Language]
Write in the user's language: that of your task, unless this names another one. What the workbench itself tells you may be in another one.`;

export const NO_OUTPUT = '子代理未产出结果';

export interface Child {
  /** Shows in the parent's chat how far the sub-agent is. */
  report: (status: SubagentStatus) => void;
  run: (options: Pick<TurnOptions, 'signal' | 'proxyLease'>) => Promise<TurnResult>;
}

/**
 * A sub-agent with a conversation of its own and the parent's tools as they are now. `progressId` is what the
 * chat knows it by.
 */
export function openChild(run: SubagentRun, sessionId: string, progressId = sessionId): Child {
  const { parentCtx, spec, toolMeta, llm, contextLimit } = run;
  const ctx = createRuntime();
  copyTools(parentCtx, ctx);
  ctx.sessions.append(sessionId, { type: 'system/message', content: buildPrompt(run, ctx) });
  ctx.sessions.append(sessionId, { type: 'user/message', content: spec.taskDescription });

  let step = 0;
  const report = (status: SubagentStatus, tool?: string) => {
    const subagent = { id: progressId, name: spec.name, status, step, ...(tool && { tool }) };
    parentCtx.raise('agent/subagent-progress', { meta: toolMeta, subagent });
  };
  ctx.on('agent/step-started', started => {
    step = started.step;
    report('running');
  });
  ctx.on('agent/tool-started', ({ name }) => report('running', name));
  report('running');

  return {
    report,
    run: options =>
      runTurn(ctx, sessionId, {
        ...options,
        llm,
        contextLimit,
        maxIterations: AGENT_MAX_ITERATIONS,
        spawnDepth: 1,
        toolMeta: { ...toolMeta, taskId: sessionId, parentTaskId: toolMeta?.taskId ?? null },
      }),
  };
}

/** The tools keep acting for the parent, and whoever approves its calls is asked about these too. */
function copyTools(parent: RuntimeContext, child: RuntimeContext): void {
  for (const [name, tool] of parent.tools.registry) {
    if (SUBAGENT_TOOLS.includes(name)) continue;
    child.tools.register(name, {
      ...tool,
      async execute(args, call) {
        await askApproval(parent, name, args, call);
        return tool.execute(args, call);
      },
    });
  }
}

/** It has a single turn, and sees nothing of what its agent was told. */
function buildPrompt({ spec, parentAgentId }: SubagentRun, ctx: RuntimeContext): string {
  const { name, role, goal, backstory } = spec;
  return [
    `你是 ${name}，${role}。`,
    `目标：${goal}`,
    `背景：${backstory || `一个专注于「${goal}」的临时助手`}`,
    '你是被派生出来的临时子代理，独立完成子任务并返回聚焦的结果。不要再派生子代理。',
    buildCapabilityPlaybooks([...ctx.tools.registry.keys()]),
    LANGUAGE,
    `\n${workspaceSection(parentAgentId).trimStart()}`,
    `\n${currentTime()}`,
  ].join('\n');
}
