import type { HeardEvent } from '../../models/hookEvents.ts';
import { findTerminalByTaskId } from '../../models/messageLog.ts';
import { segmentsOf } from '../../models/messageParts.ts';
import { listWakeActions } from '../../models/stepActions.ts';
import { localIso } from '../../shared/rules/localTime.ts';
import { describeActions } from '../../shared/rules/messages/toolActions.ts';

/** What a trigger hears when its time has come. */
export const DUE = 'due';

export interface Due {
  /** ISO 8601. */
  at: string;
}

const MAX_ACTION_CHARS = 8000;
const MAX_SAID_CHARS = 2000;

/** What the agent had changed by then, and had said, if it was cut off when it was told of something; undefined otherwise. */
export function describeDone(heard: HeardEvent[]): string | undefined {
  const cutOff = heard.filter(({ cutTasks }) => cutTasks.length > 0);
  if (cutOff.length === 0) return undefined;
  const tasks = [...new Set(cutOff.flatMap(({ cutTasks }) => cutTasks))];
  // The rows that it had taken are free again: it has to take them anew.
  const changes = tasks.flatMap(listWakeActions).filter(({ tool }) => tool !== 'claim_table_rows');
  const actions = describeActions(changes, MAX_ACTION_CHARS);
  const said = tasks.map(wordsOf).join('\n').trim();
  const dueAt = cutOff.flatMap(({ event }) => (event.event === DUE ? String((event.data as Due).at) : []));
  return [
    ...dueAt.map(at => `这件事原定在 ${localIso(new Date(at))} 进行。`),
    actions ? `上次已经做过：\n${actions}\n结果未知的操作，先核实是否已经生效。` : '上次还没有做任何改动。',
    ...(said ? [`上次说过：\n${said.slice(-MAX_SAID_CHARS)}`] : []),
  ].join('\n');
}

function wordsOf(taskId: string): string {
  const reply = findTerminalByTaskId(taskId);
  return (reply ? segmentsOf(reply) : [])
    .flatMap(segment => (segment.type === 'text' ? segment.text : []))
    .join('\n');
}
