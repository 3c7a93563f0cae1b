import type { LatestMessages, MessageRow } from '../shared/records/chat.ts';
import { CHAT_NOTE } from '../shared/rules/messages/chatMessage.ts';
import { queryAll } from './db.ts';
import { IS_SAID, listAgentMessages, newest } from './messageLog.ts';

/** More than a line of a list can show, whatever the page leaves out of it. */
const GLIMPSE_LENGTH = 2000;

/** The newest words in the chat of each agent and each crew, by the name under which it receives messages. */
export function listLatestMessages(): LatestMessages['latest'] {
  const names = queryAll<{ name: string }>(
    `SELECT from_agent AS name FROM message_log UNION SELECT to_agent FROM message_log
      EXCEPT VALUES (NULL), ('dashboard'), ('system'), ('hook')`,
  );
  const latest = names.flatMap(({ name }) => {
    const row = name.startsWith('crew-')
      ? latestOfCrew(name)
      : listAgentMessages(name, 1, `content <> '' AND ${IS_SAID}`)[0];
    return row ? [[name, glimpseOf(row)]] : [];
  });
  return Object.fromEntries(latest);
}

const latestOfCrew = (address: string) =>
  newest(
    [
      ["from_agent = ? AND content <> ''", address],
      ["to_agent = ? AND content <> ''", address],
    ],
    1,
  )[0];

function glimpseOf({ content, ...row }: MessageRow): MessageRow {
  // A part of a notice would say nothing, as it is JSON.
  const isNotice = content?.startsWith('{');
  return {
    ...row,
    content: isNotice ? content : (content?.slice(0, GLIMPSE_LENGTH) ?? null),
    steps_json: null,
    thinking: null,
    segments_json: null,
  };
}

/** When the user last had each agent forget what was said before. */
export function listClearings(): LatestMessages['cleared'] {
  const rows = queryAll<{ agent: string; at: string }>(
    `SELECT to_agent AS agent, MAX(timestamp) AS at FROM message_log
      WHERE type = '${CHAT_NOTE}' AND IIF(json_valid(content), content ->> '$.type', NULL) = 'context-cleared'
      GROUP BY to_agent`,
  );
  return Object.fromEntries(rows.map(({ agent, at }) => [agent, at]));
}
