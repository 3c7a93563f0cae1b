import {
  readCloseout,
  readNewsLines,
  readTeamWork,
  readWaitingRows,
  readWake,
} from '../../server/shared/rules/messages/agentPrompts.ts';
import { translate as t } from '../shared/i18n.ts';
import { agentName } from '../shared/names/agents.ts';
import { useBoardStore } from '../shared/stores/board.ts';

// What wakes an agent is written for the agent. These are the words for the user.

/** What an event is about; long data is cut off in the middle. */
const SUBJECT = /"(jobId|agentId|title|name|subject|tableName)": ("(?:[^"\\]|\\.)*")/g;

/** What woke an agent in a few words; other texts stay as they are. */
export function wordsOfWake(text: string): string {
  if (readWake(text)) return describeWake(text).instruction;
  const row = rowOfTeamWork(text);
  if (row !== null) return [t('chat.closeout.teamWork'), row].filter(Boolean).join(' · ');
  if (!readCloseout(text)) return text;
  return [t('chat.closeout.title'), describeCloseout(text).place].filter(Boolean).join(' · ');
}

/** What stands in the row at which somebody of the team has asked for work; null for other texts. */
export function rowOfTeamWork(text: string): string | null {
  const work = readTeamWork(text);
  if (!work) return null;
  return Object.values(work.values)
    .filter(value => typeof value === 'string' || typeof value === 'number')
    .join(' · ');
}

interface WakeCard {
  /** What the trigger is called. */
  name: string;
  instruction: string;
  /** The event that it waited for, and what that was about. */
  cause: string;
}

export function describeWake(text: string): WakeCard {
  const { trigger: name, task, event, data = '' } = readWake(text) ?? { trigger: '', task: text };
  const rows = readWaitingRows(task);
  if (rows) return { name: '', instruction: t('chat.hooks.rowsWait', { ...rows }), cause: '' };
  const cause = event ? [nameOfEvent(event), ...subjectsIn(data)].join(' · ') : '';
  return { name, instruction: task, cause };
}

/** What has happened, in words for people; events that they never hear of keep their own names. */
export function nameOfEvent(event: string): string {
  const key = `chat.hooks.events.${event}`;
  const text = t(key);
  return text === key ? event : text;
}

/** Of a list, the first ones tell enough. */
const MAX_SUBJECTS = 3;

function subjectsIn(data: string): string[] {
  const listed = readNewsLines(data);
  if (listed.length > 0) {
    return [...listed.slice(0, MAX_SUBJECTS), ...(listed.length > MAX_SUBJECTS ? ['…'] : [])];
  }
  const board = useBoardStore();
  const subjects = [...data.matchAll(SUBJECT)].map(([, key, json]) => {
    const value: string = JSON.parse(json!);
    if (key === 'jobId') return board.jobs.find(({ id }) => id === value)?.title;
    return key === 'agentId' ? agentName(board.agents, value) : value;
  });
  return [...new Set(subjects)].filter(subject => subject !== undefined && subject !== '') as string[];
}

interface CloseoutCard {
  /** The business, its pipeline and the node. */
  place: string;
  state: string;
  output: string;
}

/** The result of a run that an agent is asked to take over. */
export function describeCloseout(text: string): CloseoutCard {
  const { places = [], state = '', output = '' } = readCloseout(text) ?? {};
  return { place: places.join(' › '), state, output };
}
