import type { HeardEvent } from '../../models/hookEvents.ts';
import { findTerminalByTaskId } from '../../models/messageLog.ts';
import { segmentsOf } from '../../models/messageParts.ts';
import { listWakeActions } from '../../models/stepActions.ts';
import { localIso } from '../../shared/rules/localTime.ts';
import { describeActions } from '../../shared/rules/messages/toolActions.ts';
import { GRACE_MS } from './schedule.ts';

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
  return [
    ...momentsIn(cutOff).map(moment => `这件事原定在 ${localIso(moment)} 进行。`),
    actions ? `上次已经做过：\n${actions}\n结果未知的操作，先核实是否已经生效。` : '上次还没有做任何改动。',
    ...(said ? [`上次说过：\n${said.slice(-MAX_SAID_CHARS)}`] : []),
  ].join('\n');
}

/** When an agent was to be woken that is told much later; undefined for one that is told in time. */
export function describeLateness(heard: HeardEvent[]): string | undefined {
  const late = momentsIn(heard).find(moment => Date.now() - moment.getTime() >= GRACE_MS);
  return late && localIso(late);
}

const momentsIn = (heard: HeardEvent[]): Date[] =>
  heard.flatMap(({ event }) => (event.event === DUE ? new Date((event.data as Due).at) : []));

function wordsOf(taskId: string): string {
  const reply = findTerminalByTaskId(taskId);
  return (reply ? segmentsOf(reply) : [])
    .flatMap(segment => (segment.type === 'text' ? segment.text : []))
    .join('\n');
}
