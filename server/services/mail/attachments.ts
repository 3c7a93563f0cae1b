/*
 * Turns the id of an attachment into the real path of its file, together with its row and the
 * account its mail belongs to.
 */
import { lstatSync, realpathSync } from 'node:fs';
import { join, sep } from 'node:path';
import { t } from '../../i18n/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import type { MailDatabase } from './database/index.ts';
import type { AttachmentRow } from './database/rows.ts';
import { isLocalId } from './ids.ts';

export interface CachedAttachment {
  path: string;
  row: AttachmentRow & { account_id: string };
}

/** The file of a received attachment, which lies in the folder of attachments whatever its row says. */
export function attachmentPath(store: MailDatabase, attachmentId: unknown): CachedAttachment {
  if (!isLocalId(attachmentId)) throw new Refusal(400, t('mail.attachment.badId'));
  const row = store.get<CachedAttachment['row']>(
    `SELECT a.*, m.account_id FROM mail_attachments a JOIN mail_messages m ON m.id = a.message_id
     WHERE a.id = ?`,
    attachmentId,
  );
  if (!row?.storage_path) throw new Refusal(404, t('mail.attachment.notCached'));
  const recorded = join(store.attachmentsDir, row.storage_path);
  const path = realpathSync(recorded);
  // Both paths are resolved, as the folder itself may be reached through a link. The separator
  // keeps a neighbour such as "attachments-old" from counting as inside.
  const isInside = path.startsWith(realpathSync(store.attachmentsDir) + sep);
  // `lstatSync` looks at the unresolved path, so a link in place of the file is refused even if it
  // leads back into the folder.
  if (!isInside || !lstatSync(recorded).isFile()) throw new Refusal(400, t('mail.attachment.outside'));
  return { path, row };
}
