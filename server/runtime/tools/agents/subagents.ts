/*
 * Lets an agent pass a task to a sub-agent and, if it runs in the background, wait for it later by
 * its id. The service that is handed in does the running and waiting; the code here checks the
 * arguments, gathers what the run takes over from the calling turn, and words the outcome for the
 * model. A foreground call returns the result itself, a background call just the id. Waiting
 * yields states, as results arrive separately.
 */
import { ToolFailure } from '../../session/toolRegistry.ts';
import { FLAG, NUMBER, parameters, TEXT, type ToolFamily, textOf } from '../definition.ts';

const DEFAULT_WAIT_SECONDS = 300;

export const subagentTools: ToolFamily = ({ agentId, subagents }) => ({
  spawn_agent: {
    description: `Hand one bounded subtask to a temporary sub-agent and get its result.
background=true: only for independent research, reading or computing while you go on. Returns an ID at once; all results arrive before your final response, so claim no completion earlier.
Not for parallel dependent steps, simple one-off actions or writes to the same resource. A sub-agent cannot spawn another sub-agent.`,
    parameters: parameters(
      {
        name: TEXT,
        role: TEXT,
        goal: TEXT,
        task_description: {
          ...TEXT,
          description:
            "Complete, self-contained and in the user's language: inputs, paths, expected output, how to verify it",
        },
      },
      { backstory: TEXT, background: FLAG },
    ),
    // Depth 0 is the agent's own turn. Anything above it is already a sub-agent and is refused
    // before its arguments are looked at.
    async execute(args, call) {
      if (call.spawnDepth > 0) throw new ToolFailure('Error: 子代理不能再创建子代理（防止递归）');
      // Otherwise it would make up a task.
      if (!textOf(args.task_description).trim())
        throw new ToolFailure(
          'Error: task_description is required: the whole task, as the sub-agent sees nothing of this chat.',
        );
      const { llm, contextLimit, signal, toolMeta, proxyLease, runtimeCtx } = call;
      // The run works with the model, context limit and lease of the asking turn and carries its
      // abort signal, so the service can stop it along with that turn.
      const run = {
        parentAgentId: agentId,
        parentCtx: runtimeCtx,
        llm,
        contextLimit,
        signal,
        toolMeta,
        proxyLease,
        spec: {
          name: textOf(args.name),
          role: textOf(args.role),
          goal: textOf(args.goal),
          taskDescription: textOf(args.task_description),
          backstory: textOf(args.backstory),
        },
      };
      // Only the boolean true starts background work; an absent value or the text "true" waits for
      // the result.
      if (args.background !== true) return subagents.runSync(run);
      const started = subagents.start(run, { autoDeliver: call.subagentAutoDeliver });
      // The service reports a refused start as a value, which has to be thrown here to count as a
      // failed call.
      if (!started.success) throw new ToolFailure(`Error: ${started.error}`);
      return `Background sub-agent started (subagentId: ${started.id}). Continue other independent work. Use wait_for_subagents with this ID only when you need its result before your final response. The runtime also joins every unfinished sub-agent automatically before finalizing, so never report the overall task complete while results are pending.`;
    },
  },

  wait_for_subagents: {
    description:
      'Wait for the named background sub-agents only. Results arrive separately, and all sub-agents are joined before your final response anyway. Omitting IDs is not allowed.',
    parameters: parameters(
      { subagent_ids: { type: 'array', items: TEXT, minItems: 1 } },
      {
        timeout_seconds: {
          ...NUMBER,
          description:
            'Maximum wait, default 300, up to 3600. On timeout, running IDs remain background tasks.',
        },
      },
    ),
    // A single id sent as plain text is refused too: it must come in a list.
    async execute({ subagent_ids: ids, timeout_seconds }, { signal }) {
      if (!Array.isArray(ids) || ids.length === 0) {
        throw new ToolFailure('Error: provide at least one background subagent ID.');
      }
      // An absent, zero or unreadable value gives 300 seconds, while "60" sent as text gives 60.
      const timeoutSeconds = Number(timeout_seconds) || DEFAULT_WAIT_SECONDS;
      // The agent's own id goes along, so the service can tell whose sub-agents are meant.
      const states = await subagents.wait(agentId, ids.map(String), { timeoutSeconds, signal });
      // The wait may have ended because the turn was cancelled. The states are then dropped and
      // the call fails.
      if (signal?.aborted) throw new ToolFailure('Error: 等待已随父回合取消，子 Agent 不再继续执行');
      // After a timeout some states may still be running, and an unknown id can come back as
      // not_found, so the text warns against inventing results.
      return `Sub-agent states: ${JSON.stringify(states)}. Results are delivered separately as notifications; continue when ready and do not invent missing results.`;
    },
  },
});
