import { beginAction, beginWakeAction, dropAction, endAction } from '../../models/stepActions.ts';
import { mayChange, shortArguments } from '../../shared/rules/messages/toolActions.ts';
import { projectArgs } from './browserSafety.ts';
import { isCancelled, type Turn } from './state.ts';

const TEXT_CHARS = 500;
const PARAMS_CHARS = 8000;
const RESULT_CHARS = 2000;

interface Outcome {
  ok: boolean;
  raw: string;
}

/**
 * Notes what a step of a job, or the wake of a trigger, changes before it does so, as a kill can come at any moment:
 * whoever goes on with it must not do it a second time. Calls of sub-agents are among it.
 */
export function noteAction(turn: Turn, name: string, args: Record<string, unknown>) {
  const { jobId, taskId } = turn.options.toolMeta ?? {};
  const tool = turn.ctx.tools.registry.get(name);
  const isNoted = tool && !tool.onlyReads && mayChange(name);
  const params = () => shortArguments(projectArgs(name, args), TEXT_CHARS).slice(0, PARAMS_CHARS);
  const begin = () => {
    if (jobId) return beginAction(jobId, name, params());
    return taskId ? beginWakeAction(taskId, name, params()) : null;
  };
  let id = isNoted ? withoutFailing(begin) : null;
  return {
    end(outcome: Outcome): Outcome {
      const { ok, raw } = outcome;
      // A call that was broken off may have taken effect all the same.
      const isKnown = ok || !isCancelled(turn);
      if (id && isKnown) withoutFailing(() => endAction(id!, { ok, result: raw.slice(0, RESULT_CHARS) }));
      return outcome;
    },
    drop(): void {
      if (id) withoutFailing(() => dropAction(id!));
      id = null;
    },
  };
}

/** On a full disk the work goes on. */
function withoutFailing<Result>(work: () => Result): Result | null {
  try {
    return work();
  } catch (error) {
    console.error('[agentLoop] A call could not be noted:', (error as Error).message);
    return null;
  }
}
