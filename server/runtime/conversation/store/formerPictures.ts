import { queryAll, queryRun } from '../../../models/db.ts';
import type { MessageDetails } from '../../../shared/records/chat.ts';
import type { PictureFile } from '../../session/types.ts';
import type { ConversationScope } from '../types.ts';
import { parseJson } from './events.ts';
import { summarisedUpTo } from './segments.ts';

/** In bytes. Nothing but pictures makes a message so large. */
const HOLDS_PICTURES = 50_000;

/**
 * Earlier releases have kept pictures in the conversation, of which each turn reads the open part. Where the files are
 * still there, they take their place.
 */
export function nameFormerPictures(
  scope: ConversationScope,
  findPictures: (paths: string[]) => PictureFile[],
): void {
  const { agentId } = scope;
  // The last words that a summary covers are read, too.
  const messages = queryAll<{ eventId: string; details: string | null }>(
    `SELECT e.event_id AS eventId, m.details_json AS details
      FROM runtime_context_events e JOIN message_log m ON m.id = e.event_id
      WHERE e.agent_id = ? AND e.event_type = 'user/message' AND OCTET_LENGTH(e.payload_json) > ${HOLDS_PICTURES}
        AND e.seq >= COALESCE((SELECT seq FROM runtime_context_events
          WHERE agent_id = ? AND event_type = 'user/message' AND seq <= ? ORDER BY seq DESC LIMIT 1), 0)`,
    [agentId, agentId, summarisedUpTo(scope)],
  );
  for (const { eventId, details } of messages) {
    const { attachments = [] } = parseJson<MessageDetails>(details, {});
    const files = findPictures(attachments.filter(({ isImage }) => isImage).map(({ path }) => path));
    if (files.length === 0) continue;
    queryRun(
      `UPDATE runtime_context_events SET payload_json = JSON_SET(JSON_REMOVE(payload_json, '$.images'), '$.pictures', JSON(?))
        WHERE event_id = ? AND JSON_VALID(payload_json) AND JSON_ARRAY_LENGTH(payload_json, '$.images') = ?`,
      [JSON.stringify(files), eventId, files.length],
    );
  }
}
