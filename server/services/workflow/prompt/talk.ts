import { findTerminalByTaskId, listCrewMessages, newest } from '../../../models/messageLog.ts';
import { detailsOf, segmentsOf, stepsOf, timeOf } from '../../../models/messageParts.ts';
import { memberName } from '../../../runtime/crew/index.ts';
import type { MessageRow } from '../../../shared/records/chat.ts';
import type { JobStep } from '../../../shared/records/jobs.ts';
import { REPLY_ENDS } from '../../../shared/rules/messages/replyEnd.ts';
import { describeActions, mayChange, type ToolAction } from '../../../shared/rules/messages/toolActions.ts';
import { parseWorkflowReply } from '../../../shared/rules/messages/workflowReply.ts';
import { newestFitting } from '../../../shared/rules/text/newestFitting.ts';
import { withoutMiddle } from '../../../shared/rules/text/withoutMiddle.ts';
import { isUnderWay, nameUploads } from '../../turns/index.ts';
import { crewOfRun } from '../crewOfRun.ts';

const NEWEST_ROWS = 30;
const TEXT_CHARS = 4000;
const ACTIONS_CHARS = 4000;

/**
 * What the user has said to the agent of a step since a time, in the agent's own chat or in that of the job's crew, between
 * what the agent has asked, answered and done; the oldest first. Empty when the user has said nothing.
 */
export function talkSince(
  { since, resumedAt }: { since: string; resumedAt?: string },
  step: JobStep,
  agentId: string,
  maxChars: number,
): string {
  const find = (condition: string, ...values: string[]) =>
    newest(
      [[`${condition} AND type = 'chat' AND julianday(timestamp) >= julianday(?)`, ...values, since]],
      NEWEST_ROWS,
    );
  const asked = find(`from_agent = 'dashboard' AND to_agent = ?`, agentId);
  const crewId = crewOfRun(step.job_id);
  const inCrew = (crewId ? listCrewMessages(crewId, NEWEST_ROWS) : []).filter(
    row => timeOf(row) >= Date.parse(since) && (isOfUser(row) || isSpeech(row)),
  );
  if (![...asked, ...inCrew].some(isOfUser)) return '';

  const answers = asked.flatMap(row => findTerminalByTaskId(detailsOf(row).taskId ?? '') ?? []);
  const questions = find('from_agent = ? AND job_id = ?', agentId, step.job_id).filter(
    // The last words of a step and its results are told elsewhere.
    ({ content }) => content !== step.output && !parseWorkflowReply(content ?? '').isWorkflow,
  );
  const rows = new Map([...questions, ...asked, ...answers, ...inCrew].map(row => [row.id, row]));
  const said = [...rows.values()]
    .filter(({ content, job_id: jobId }) => content?.trim() || !jobId)
    .map(row => ({ at: timeOf(row), text: describe(row, agentId) }));
  // Whoever had said "Stop" no longer means that.
  const resumption =
    resumedAt && resumedAt > since
      ? [{ at: Date.parse(resumedAt), text: '（此后用户让这个工作继续。）' }]
      : [];
  const lines = [...said, ...resumption].sort((a, b) => a.at - b.at).map(({ text }) => text);
  return newestFitting(lines, maxChars).join('\n\n');
}

function describe(row: MessageRow, agentId: string): string {
  const { from_agent: from, job_id: jobId, content } = row;
  const { taskId = '', end, state } = detailsOf(row);
  const text = withoutMiddle(nameUploads(content ?? ''), TEXT_CHARS);
  if (isOfUser(row)) {
    const isOpen = isUnderWay(taskId) && '\n（你还在处理这句话，结果未知）';
    return `用户：${text}${isOpen || (state === 'dropped' ? '\n（这句话撤回了，或者没有来得及处理）' : '')}`;
  }
  const speaker = from === agentId ? '你' : memberName(from ?? '');
  const [, ending] = (end && REPLY_ENDS[end]) ?? [];
  const done = jobId ? '' : describeActions(actionsOf(row), ACTIONS_CHARS);
  return [
    `${speaker}${jobId ? '（执行这一步时）' : ''}：${text}`,
    ending && `（${ending}）`,
    done && `（当时执行了以下操作：\n${done}）`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** The timeline also has the calls of a reply that was broken off. */
function actionsOf(row: MessageRow): ToolAction[] {
  const calls = segmentsOf(row).flatMap(segment =>
    segment.type === 'tool' ? { ...segment, params: JSON.stringify(segment.params ?? {}) } : [],
  );
  return [...(calls.length > 0 ? calls : stepsOf(row))]
    .filter(({ name }) => mayChange(name))
    .map(({ name, params, result, ok }) => ({ tool: name, params, result, ok }));
}

const isOfUser = ({ from_agent: from }: MessageRow) => from === 'dashboard';
const isSpeech = ({ type, from_agent: from }: MessageRow) =>
  type === 'crew_step_completed' && from !== 'system';
