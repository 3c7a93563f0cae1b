import { broadcast } from '../../events/sse.ts';
import { addFire, endFire, type HookEvent, setFireKnowledge } from '../../models/hooks.ts';
import { Refusal } from '../../shared/refusal.ts';
import { windowOf } from '../llm/index.ts';
import type { Wake } from './carriers.ts';
import { loadHooks } from './eventHooks.ts';
import { recordFailure } from './failures.ts';

const MAX_NOTE_CHARS = 1000;

/** What the agents of a node must know for a run there. */
export type AssembleKnowledge = (run: {
  nodeId: string;
  userInput: string;
  vars: unknown;
  contextLimit: number;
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
  const fail = (reason: string) => failNodeFire(wake, reason, 'MAP_KNOWLEDGE_PREFLIGHT_FAILED');
  const contextLimit = windowOf(hook.agentId);
  const knowledge = await assembleKnowledge({
    nodeId,
    userInput: text,
    vars: cause?.data,
    contextLimit,
  }).catch(error => {
    throw fail((error as Error).message);
  });
  if (!setFireKnowledge(fireId, knowledge)) {
    const details = { fireId };
    throw new Refusal(400, '触发器已删除，本次唤醒已取消', { code: 'HOOK_DELETED', details });
  }
  if (knowledge?.status === 'error') throw fail(knowledge.error ?? '');
  return knowledge?.promptBlock ? `\n\n---\n\n${knowledge.promptBlock}\n` : '';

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
