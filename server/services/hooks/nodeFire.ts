import { broadcast } from '../../events/sse.ts';
import { addFire, endFire, type HookEvent, setFireKnowledge } from '../../models/hooks.ts';
import { Refusal } from '../../shared/refusal.ts';
import type { Wake } from './carriers.ts';
import { loadHooks } from './eventHooks.ts';
import { recordFailure } from './failures.ts';

const MAX_NOTE_CHARS = 1000;

/** What the agents of a node must know for a run there. */
export type AssembleKnowledge = (run: {
  nodeId: string;
  userInput: string;
  vars: Record<string, unknown> | null;
}) => Promise<{ status: string; error?: string | null; promptBlock?: string } | null>;

let assembleKnowledge: AssembleKnowledge;

/** Hands over who puts it together. */
export function learnThrough(theirs: AssembleKnowledge): void {
  assembleKnowledge = theirs;
}

interface NodeFire {
  nodeId: string;
  text: string;
  cause: HookEvent | null;
  retryOf: string | null;
}

/**
 * The fire of a trigger that watches a table for a node is a run of that node: it is kept before the agent is told, with
 * what the agent must know there. Answers what the agent reads below its instruction.
 */
export async function prepareNodeFire(
  wake: Wake,
  { nodeId, text, cause, retryOf }: NodeFire,
): Promise<string> {
  const { fireId, hook, firedAt } = wake;
  keepPending();
  loadHooks();
  try {
    const vars = (cause?.data ?? null) as Record<string, unknown> | null;
    const knowledge = await assembleKnowledge({ nodeId, userInput: text, vars });
    if (!setFireKnowledge(fireId, knowledge)) {
      const details = { fireId };
      throw new Refusal(400, '触发器已删除，本次唤醒已取消', { code: 'HOOK_DELETED', details });
    }
    if (knowledge?.status === 'error') throw new Error(knowledge.error ?? '');
    return knowledge?.promptBlock ? `\n\n---\n\n${knowledge.promptBlock}\n` : '';
  } catch (error) {
    throw error instanceof Refusal
      ? error
      : failNodeFire(wake, (error as Error).message, 'MAP_KNOWLEDGE_PREFLIGHT_FAILED');
  }

  function keepPending(): void {
    try {
      addFire({
        id: fireId,
        hook_id: hook.id,
        fired_at: firedAt,
        status: 'pending',
        node_id: nodeId,
        event_json: cause && JSON.stringify(cause),
        retry_of: retryOf,
      });
    } catch (error) {
      const isTaken = retryOf && (error as { code?: string }).code === 'SQLITE_CONSTRAINT_UNIQUE';
      if (!isTaken) throw error;
      throw new Refusal(409, '这次失败已经有重试记录', { code: 'RETRY_ALREADY_STARTED' });
    }
  }
}

/** Keeps and tells why the agent was not reached; answers what is to be thrown. */
export function failNodeFire({ fireId, hook, firedAt }: Wake, reason: string, code: string): Refusal {
  const note = (reason || '地图知识预检失败').slice(0, MAX_NOTE_CHARS);
  endFire(fireId, 'error', note);
  recordFailure(hook.id, note);
  const { id: hookId, agentId, description } = hook;
  broadcast('hook_fired', {
    hookId,
    fireId,
    agentId,
    taskId: null,
    firedAt,
    description,
    status: 'error',
    error: note,
  });
  return new Refusal(400, note, { code, details: { fireId } });
}
