/*
 * Listens to a runtime context's events and passes them on to `postProgress` with the task, agent
 * and job of their turn. Events without turn metadata are dropped, and long tool results are cut
 * first.
 */
import type { RuntimeContext, TurnMeta } from '../../../runtime/session/types.ts';
import type { ProgressData, ProgressType } from '../../../shared/records/chat.ts';
import { postProgress } from '../progress.ts';

const RESULT_CAP = 2000;

/** Reports what the tools and sub-agents of a context's turns do to the progress intake. */
export function bridgeToolProgress(ctx: RuntimeContext): void {
  ctx.on('agent/tool-started', ({ name, args, meta }) => {
    if (!meta) return;
    const data = { tool: name, params: JSON.stringify(args), ...speaker(meta) };
    report(meta, 'tool_started', data);
  });
  ctx.on('agent/tool-finished', ({ name, result, error, meta }) => {
    if (!meta) return;
    const data = { tool: name, result: shorten(result), ...speaker(meta) };
    report(meta, error ? 'tool_error' : 'tool_finished', data);
  });
  ctx.on('agent/subagent-progress', ({ subagent, meta }) => {
    if (!meta?.taskId) return;
    // Tool events are posted for `meta.agentId` and carry the speaker in their data; here the
    // speaker itself is the agent posted for, if there is one.
    const agentId = meta.speakerId || meta.agentId || '';
    const data = { ...subagent, agentId, crewId: meta.crewId ?? null };
    postProgress(meta.taskId, agentId, 'subagent_progress', data, meta.jobId);
  });
  ctx.on('agent/status', ({ status, meta }) => {
    if (meta?.taskId) report(meta, 'agent_status', { status });
  });
}

function report<Type extends ProgressType>(meta: TurnMeta, type: Type, data: ProgressData[Type]): void {
  postProgress(meta.taskId ?? null, meta.agentId ?? '', type, data, meta.jobId);
}

const speaker = ({ speakerId, crewId }: TurnMeta) => ({
  speakerId: speakerId ?? null,
  crewId: crewId ?? null,
});

/**
 * The note comes on top of the cap: of 2500 characters the first 2000 stay, and the note gives
 * 2500 as the full length.
 */
function shorten(result: string): string {
  return result.length > RESULT_CAP
    ? `${result.slice(0, RESULT_CAP)}…（已截断，共 ${result.length} 字符）`
    : result;
}
