import { randomUUID } from 'node:crypto';
import type { MessageDetails, MessageRow, ToolStep, TurnSegment } from '../shared/records/chat.ts';
import { CHAT_NOTE, STEP_NEWS } from '../shared/rules/messages/chatMessage.ts';
import { queryAll, queryGet, queryRun } from './db.ts';
import { timeOf } from './messageParts.ts';
import { QUESTION_TASK, STATE } from './schema/messages.ts';

/** What happened last comes first; the column holds two time formats, which don't sort as text. */
const NEWEST_FIRST = 'ORDER BY julianday(timestamp) DESC, rowid DESC';
/** What stands in an agent's chat: notices have a place of their own. */
export const IS_SAID = `type NOT GLOB 'workflow_*' AND type NOT GLOB 'message_*'
  AND (from_agent IS NOT 'system' OR type IN ('node_closeout', '${CHAT_NOTE}'))`;
/** The notices of a crew's jobs stand in its chat. */
const IS_OF_JOB = `(from_agent IS 'system' AND job_id IS NOT NULL)`;
/** It came from a chat platform, or answers what did. The plus keeps the column's type from hiding the index. */
export const IS_BROUGHT = `(type = 'connector_message' OR EXISTS (SELECT 1 FROM message_log AS question
  WHERE question.type = 'connector_message' AND ${QUESTION_TASK} = +message_log.task_id))`;
/** What an agent says in its crews has no place in its own chat. */
export const OUTSIDE_CREWS = `crew_id IS NULL AND (to_agent IS NULL OR to_agent NOT GLOB 'crew-*')`;

export interface NewMessage {
  id?: string;
  type: string;
  from: string;
  to: string;
  content: string;
  timestamp?: string;
  taskId?: string | null;
  jobId?: string | null;
  crewId?: string | null;
  steps?: ToolStep[] | null;
  thinking?: string | null;
  segments?: TurnSegment[] | null;
  durationMs?: number | null;
  details?: MessageDetails;
}

/** Adds a message to the history of its chat; of its row, only the state changes afterwards. */
export function addMessage(message: NewMessage): void {
  queryRun(
    `INSERT INTO message_log (id, type, job_id, task_id, from_agent, to_agent, content, crew_id, timestamp,
      steps_json, thinking, segments_json, duration_ms, details_json)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      message.id ?? randomUUID(),
      message.type,
      message.jobId,
      message.taskId,
      message.from,
      message.to,
      message.content,
      message.crewId,
      message.timestamp ?? new Date().toISOString(),
      jsonOfList(message.steps),
      message.thinking || null,
      jsonOfList(message.segments),
      message.durationMs,
      detailsJson(message.details),
    ],
  );
}

/** Says whether a message of the user waits for its turn, or was given up; null once it has its turn. */
export function setMessageState(id: string, state: MessageDetails['state'] | null): void {
  queryRun(`UPDATE message_log SET details_json = json_patch(COALESCE(details_json, '{}'), ?) WHERE id = ?`, [
    JSON.stringify({ state }),
    id,
  ]);
}

/** The message of the user that became a task, in an agent's own chat; null for other tasks. */
export function findQuestion(taskId: string): string | null {
  const sql = `SELECT id FROM message_log WHERE from_agent = 'dashboard' AND ${QUESTION_TASK} = ?`;
  return queryGet<{ id: string }>(sql, [taskId])?.id ?? null;
}

/** Whether nobody has answered a message of the user, nor will. */
export function isDropped(taskId: string): boolean {
  const sql = `SELECT 1 FROM message_log WHERE from_agent = 'dashboard' AND ${QUESTION_TASK} = ? AND ${STATE} = 'dropped'`;
  return queryGet(sql, [taskId]) !== null;
}

/** Nobody will answer a message any more; of a crew, somebody may have. */
export function dropQuestion(taskId: string): void {
  for (const isQuestion of [`from_agent = 'dashboard'`, `type = 'connector_message'`]) {
    queryRun(
      `UPDATE message_log SET details_json = json_set(details_json, '$.state', 'dropped')
        WHERE ${isQuestion} AND ${QUESTION_TASK} = ? AND NOT EXISTS (SELECT 1 FROM message_log WHERE task_id = ?)`,
      [taskId, taskId],
    );
  }
}

/** What waited when the backend ended waits no more. */
export function dropWaitingMessages(): void {
  queryRun(`UPDATE message_log SET details_json = json_set(details_json, '$.state', 'dropped')
    WHERE ${STATE} = 'waiting'`);
}

/** So many notices of the system and of how jobs have ended, with the news of steps that stand between them. */
export function listSystemMessages(limit: number): MessageRow[] {
  const aside = ['node_closeout', CHAT_NOTE, ...STEP_NEWS].map(type => `'${type}'`);
  const isNotice = ["from_agent = 'system'", "type GLOB 'workflow_*'", "type GLOB 'message_*'"];
  const notices = newest(
    isNotice.map(condition => [`${condition} AND type NOT IN (${aside})`]),
    limit,
  );
  const ofSteps = newest(
    STEP_NEWS.map(type => ['type = ?', type]),
    limit,
  );
  return withNewsBetween(notices, ofSteps, limit);
}

/** So many that were said, with the notices of jobs that stand between them. */
export function listCrewMessages(crewId: string, limit: number): MessageRow[] {
  const address = crewAddress(crewId);
  const find = (condition: string) =>
    newest(
      [
        [`from_agent = ? AND ${condition}`, address],
        [`to_agent = ? AND ${condition}`, address],
        [`crew_id = ? AND ${condition}`, crewId],
      ],
      limit,
    );
  return withNewsBetween(find(`NOT ${IS_OF_JOB}`), find(IS_OF_JOB), limit);
}

function withNewsBetween(rows: MessageRow[], news: MessageRow[], limit: number): MessageRow[] {
  const since = rows.length < limit ? 0 : timeOf(rows.at(-1)!);
  return [...rows, ...news.filter(row => timeOf(row) >= since)].sort((a, b) => timeOf(b) - timeOf(a));
}

/** The agent's own chat: what it says in its crews is left out. Of that, all that meets the condition. */
export function listAgentMessages(agentId: string, limit: number, condition = 'TRUE'): MessageRow[] {
  const rest = `${OUTSIDE_CREWS} AND ${condition}`;
  return newest(
    [
      [`from_agent = ? AND ${rest}`, agentId],
      [`to_agent = ? AND ${rest}`, agentId],
    ],
    limit,
  );
}

/**
 * What an agent's own chat shows: so much of what the user has said and heard there, and beside it the newest questions of people
 * on chat platforms with their answers. Neither pushes the other out.
 */
export function listAgentChat(agentId: string, limit: number): MessageRow[] {
  const own = listAgentMessages(agentId, limit, `${IS_SAID} AND NOT ${IS_BROUGHT}`);
  const isQuestion = `type = 'connector_message' AND to_agent = ? AND ${OUTSIDE_CREWS}`;
  const questions = newest([[isQuestion, agentId]], Math.ceil(limit / 2));
  const answers = queryAll<MessageRow>(
    `SELECT * FROM message_log WHERE from_agent = ? AND ${OUTSIDE_CREWS} AND task_id IN
      (SELECT ${QUESTION_TASK} FROM message_log WHERE id IN (SELECT value FROM json_each(?)))`,
    [agentId, JSON.stringify(questions.map(({ id }) => id))],
  );
  return [...own, ...questions, ...answers].sort((a, b) => timeOf(b) - timeOf(a));
}

/** What the user and the agent said to each other outside crews and workflows, oldest first. */
export function listPlainChat(agentId: string): MessageRow[] {
  return queryAll<MessageRow>(
    `SELECT * FROM message_log
      WHERE (from_agent = ? OR to_agent = ?) AND COALESCE(crew_id, '') = ''
        AND (to_agent IS NULL OR to_agent NOT LIKE 'crew-%')
        AND (from_agent <> 'system' OR type = 'node_closeout')
        AND type NOT LIKE 'workflow_%' AND type NOT LIKE 'message_%'
      ORDER BY julianday(timestamp), id`,
    [agentId, agentId],
  );
}

export function listAllMessages(limit: number): MessageRow[] {
  return newest([['TRUE']], limit);
}

export function findLatestByTaskId(taskId: string): MessageRow | null {
  return queryGet<MessageRow>(`SELECT * FROM message_log WHERE task_id = ? ${NEWEST_FIRST}`, [taskId]);
}

/** The outcome of a task; cards of messages that only started it don't count. */
export function findTerminalByTaskId(taskId: string): MessageRow | null {
  return queryGet<MessageRow>(
    `SELECT * FROM message_log WHERE task_id = ? AND type IN ('chat', 'complete', 'error', 'cancelled')
      ${NEWEST_FIRST}`,
    [taskId],
  );
}

/** The timeline of the agent's newest reply that has one. */
export function findLatestSegments(agentId: string, after: string | null): string | null {
  const isReply = `from_agent = ? AND type = 'chat' AND segments_json IS NOT NULL
    AND (? IS NULL OR julianday(timestamp) > julianday(?))`;
  const [row] = newest([[isReply, agentId, after, after]], 1);
  return row?.segments_json ?? null;
}

/** Under which name a crew receives messages. */
export function crewAddress(crewId: string): string {
  return crewId.startsWith('crew-') ? crewId : `crew-${crewId}`;
}

/** A part of a statement, and the values of its question marks. */
type Condition = [sql: string, ...values: unknown[]];

/**
 * The newest rows that meet one of the conditions, newest first. Each condition is looked up by itself, as one index
 * can't serve several, and only the rows that are wanted are read whole: timelines make them large.
 */
export function newest(conditions: Condition[], limit: number): MessageRow[] {
  const found = conditions.map(
    ([sql]) => `SELECT * FROM (SELECT rowid FROM message_log WHERE ${sql} ${NEWEST_FIRST} LIMIT ?)`,
  );
  const params = conditions.flatMap(([, ...values]) => [...values, limit]);
  return queryAll<MessageRow>(
    `SELECT * FROM message_log WHERE rowid IN (${found.join(' UNION ')}) ${NEWEST_FIRST} LIMIT ?`,
    [...params, limit],
  );
}

function detailsJson(details: MessageDetails = {}): string | null {
  const json = JSON.stringify(details);
  return json === '{}' ? null : json;
}

function jsonOfList(list: unknown[] | null | undefined): string | null {
  return Array.isArray(list) && list.length > 0 ? JSON.stringify(list) : null;
}
