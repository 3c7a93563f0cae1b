import type { MessageRow } from '../shared/records/chat.ts';
import { queryAll, queryGet } from './db.ts';
import { IS_BROUGHT, IS_SAID, newest, OUTSIDE_CREWS } from './messageLog.ts';
import { QUESTION_TASK } from './schema/messages.ts';

const MAX_ROWS = 60;

/** A place in the history: behind this row, and later than this time. */
export interface ChatPlace {
  row: number;
  time: string;
}

/**
 * What has come into an agent's own chat since, oldest first. Neither people on chat platforms nor all others push each
 * other out.
 */
export function listChatNews(agentId: string, { row, time }: ChatPlace): MessageRow[] {
  const find = (condition: string) => {
    const isNew = `rowid > ? AND julianday(timestamp) > julianday(?) AND ${OUTSIDE_CREWS} AND ${IS_SAID}`;
    return newest(
      ['from_agent', 'to_agent'].map(column => [
        `${column} = ? AND ${isNew} AND ${condition}`,
        agentId,
        row,
        time,
      ]),
      MAX_ROWS,
    );
  };
  const rows = [...find(`NOT ${IS_BROUGHT}`), ...find(IS_BROUGHT)];
  return rows.sort((a, b) => Date.parse(a.timestamp) - Date.parse(b.timestamp));
}

/** What the turns began with that these tasks were: cards, and questions of people. */
export function listOpeners(taskIds: string[]): MessageRow[] {
  const ids = JSON.stringify(taskIds);
  // The cross join makes the database start from the few ids.
  const find = (condition: string) =>
    queryAll<MessageRow>(
      `SELECT opener.* FROM json_each(?) AS task CROSS JOIN message_log AS opener ON ${condition}`,
      [ids],
    );
  return [
    ...find(`opener.task_id = task.value AND opener.type <> 'chat'`),
    ...find(`from_agent = 'dashboard' AND ${QUESTION_TASK} = task.value`),
    ...find(`opener.type = 'connector_message' AND ${QUESTION_TASK} = task.value`),
  ];
}

/** The newest row of the whole history. */
export const newestRow = (): number =>
  queryGet<{ row: number | null }>('SELECT MAX(rowid) AS row FROM message_log')?.row ?? 0;

/** Where the user last wrote to an agent before a message, apart from those that it has not read yet. */
export function lastWordsBefore(agentId: string, messageId: string, unread: string[]): ChatPlace | null {
  return queryGet<ChatPlace>(
    `SELECT rowid AS row, timestamp AS time FROM message_log
      WHERE to_agent = ? AND from_agent = 'dashboard' AND id NOT IN (SELECT value FROM json_each(?))
        AND rowid < COALESCE((SELECT rowid FROM message_log WHERE id = ?), ?)
      ORDER BY julianday(timestamp) DESC LIMIT 1`,
    [agentId, JSON.stringify(unread), messageId, Number.MAX_SAFE_INTEGER],
  );
}

/** Which of these rows belong to no talk between the user and the agent: cards, what others say, and the answers to that. */
export function listAsides(ids: string[]): Set<string> {
  const rows = queryAll<{ id: string }>(
    `SELECT id FROM message_log WHERE id IN (SELECT value FROM json_each(?)) AND from_agent <> 'dashboard'
      AND (type <> 'chat' OR job_id IS NOT NULL OR ${IS_BROUGHT} OR EXISTS
        (SELECT 1 FROM message_log AS card WHERE card.task_id = +message_log.task_id AND card.type <> 'chat'))`,
    [JSON.stringify(ids)],
  );
  return new Set(rows.map(({ id }) => id));
}
