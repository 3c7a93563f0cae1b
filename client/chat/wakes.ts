import { agentName } from '../shared/agents.ts';
import { translate as t } from '../shared/i18n.ts';
import { useBoardStore } from '../shared/stores/board.ts';

// What wakes an agent is written for the agent, in one language and with data. These are the words for the user.

const HEADER = /^\[本回合由钩子「([\s\S]*?)」自动唤醒（hookId: [^）]*）[^\]]*\]\n*/;
const CAUSE = /\n\n\[触发事件\] (\S+)\n([\s\S]*)$/;
const CLOSEOUT = '[业务环节收尾任务]';
const KNOWLEDGE = /\n+(?:---\n+)?\[MANDATORY KNOWLEDGE\][\s\S]*?\[\/MANDATORY KNOWLEDGE\]\n*/g;
/** How the business map tells an agent on duty that rows wait for it. */
const WAITING_ROWS =
  /^(?:上游节点《.*?》的表《(.*?)》.*?你的节点《(.*?)》|你值守的节点《(.*?)》里的表《(.*?)》)/;
/** How the business map calls its triggers. */
const ROWS_WATCHED = /^表《(.*)》的「(.*)」变成「(.*)」时处理$/;
const TABLE_WATCHED = /^订阅表《(.*)》的行变更$/;
/** What an event is about; long data is cut off in the middle. */
const SUBJECT = /"(jobId|agentId|title|name|subject|tableName)": ("(?:[^"\\]|\\.)*")/g;

/** What woke an agent in a few words; other texts stay as they are. */
export function wordsOfWake(text: string): string {
  if (HEADER.test(text)) return describeWake(text).instruction;
  if (!text.startsWith(CLOSEOUT)) return text;
  return [t('chat.closeout.title'), describeCloseout(text).place].filter(Boolean).join(' · ');
}

/** What a trigger is for: the agent's own words, or what the business map has it watch. */
export function titleOfTrigger(description: string): string {
  const [, table, field, state] = ROWS_WATCHED.exec(description) ?? TABLE_WATCHED.exec(description) ?? [];
  if (!table) return description;
  return t(`chat.hooks.${state ? 'watchesRows' : 'watchesTable'}`, { table, field, state });
}

export interface Wake {
  /** What the trigger is called. */
  name: string;
  instruction: string;
  /** The event that it waited for, and what that was about. */
  cause: string;
}

export function describeWake(written: string): Wake {
  const text = written.replace(KNOWLEDGE, '');
  const [header = '', name = ''] = HEADER.exec(text) ?? [];
  const [ending = '', event = '', data = ''] = CAUSE.exec(text) ?? [];
  const instruction = text.slice(header.length, text.length - ending.length);
  const rows = WAITING_ROWS.exec(instruction);
  if (rows) {
    const place = { table: rows[1] ?? rows[4], node: rows[2] ?? rows[3] };
    return { name: '', instruction: t('chat.hooks.rowsWait', place), cause: '' };
  }
  return { name, instruction, cause: event && [nameOfEvent(event), ...subjectsIn(data)].join(' · ') };
}

/** What has happened, in words for people; events that they never hear of keep their own names. */
export function nameOfEvent(event: string): string {
  const key = `chat.hooks.events.${event}`;
  const text = t(key);
  return text === key ? event : text;
}

function subjectsIn(data: string): string[] {
  const board = useBoardStore();
  const subjects = [...data.matchAll(SUBJECT)].map(([, key, json]) => {
    const value: string = JSON.parse(json!);
    if (key === 'jobId') return board.jobs.find(({ id }) => id === value)?.title;
    return key === 'agentId' ? agentName(board.agents, value) : value;
  });
  return [...new Set(subjects)].filter(subject => subject !== undefined && subject !== '') as string[];
}

export interface Closeout {
  /** The business, its pipeline and the node. */
  place: string;
  state: string;
  output: string;
}

/** The result of a run that an agent is asked to take over. */
export function describeCloseout(text: string): Closeout {
  const told = (label: string) => new RegExp(`^${label}：(.*)$`, 'm').exec(text)?.[1] ?? '';
  const places = ['业务', '链路', '环节'].map(label => told(label).split('——')[0]!);
  const output = /^最终业务产出：\n([\s\S]*?)\n请根据环节职责验收产出/m.exec(
    text.replace(KNOWLEDGE, '\n'),
  )?.[1];
  return {
    place: places.filter(place => place && place !== '未知').join(' › '),
    state: told('原执行状态'),
    output: output === '（无产出）' ? '' : (output ?? '').trim(),
  };
}
