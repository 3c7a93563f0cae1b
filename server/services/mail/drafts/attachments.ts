/*
 * Turns the attachments that a draft names into checked records, and later those records into the
 * bytes of the outgoing mail. An entry points either to a file of a stored mail or to an upload;
 * names, types and sizes are taken from the database and never from the caller. The content is
 * read only when the mail goes out, so a file can have vanished in between.
 */
import { readFile } from 'node:fs/promises';
import { t } from '../../../i18n/index.ts';
import { isNoSuchFile } from '../../../shared/isNoSuchFile.ts';
import type { MailDraftInput, MailSender } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { attachmentPath } from '../attachments.ts';
import type { MailDatabase } from '../database/index.ts';
import type { StoredAttachment } from '../database/rows.ts';
import { isLocalId } from '../ids.ts';
import type { OutgoingMessage } from '../types.ts';
import { findUpload, readUpload } from '../uploads.ts';

export const MAX_ATTACHMENTS = 20;
const MAX_TOTAL_BYTES = 50 * 1024 * 1024;

/** What a draft is to carry, with names and sizes as they are on this computer. */
export function normalizeAttachments(
  store: MailDatabase,
  accountId: string,
  input: MailDraftInput['attachments'],
  caller: MailSender,
): StoredAttachment[] {
  if (!Array.isArray(input) || input.length > MAX_ATTACHMENTS) {
    throw new Refusal(400, t('mail.draft.badAttachmentCount'));
  }
  return input.map(entry => {
    // An entry that is null counts as one without any id and goes on to the check of upload ids.
    const { attachmentId, uploadId, id } = entry ?? {};
    if (attachmentId) {
      const { row } = attachmentPath(store, attachmentId);
      // An agent may attach only files from mails of the draft's own account, while a user may
      // take them from another account too.
      if (caller === 'agent' && row.account_id !== accountId) {
        throw new Refusal(400, t('mail.agent.noAttachment'));
      }
      const { filename, mime_type: mimeType, size, content_id: contentId } = row;
      return { kind: 'mail', attachmentId, ...(contentId && { contentId }), filename, mimeType, size };
    }
    // An upload may be named by uploadId or by id; uploadId wins where both are given.
    const chosen = uploadId ?? id;
    if (!isLocalId(chosen)) throw new Refusal(400, t('mail.draft.foreignAttachment'));
    const upload = findUpload(store, chosen);
    if (!upload) throw new Refusal(400, t('mail.upload.gone'));
    return {
      kind: 'upload',
      uploadId: chosen,
      filename: upload.filename,
      mimeType: upload.mimeType,
      size: upload.size,
    };
  });
}

/** The files themselves, for the message that goes out. */
export async function readAttachments(
  store: MailDatabase,
  attachments: StoredAttachment[],
  forwarded: string,
): Promise<NonNullable<OutgoingMessage['attachments']>> {
  // Adds up the recorded sizes before any file is read, so a draft that is too large costs no
  // memory. Exactly 50 MiB still passes.
  if (attachments.reduce((sum, { size }) => sum + size, 0) > MAX_TOTAL_BYTES) {
    throw new Refusal(400, t('mail.draft.attachmentsTooLarge'));
  }
  // The order of the list is kept, and one file that can't be read fails the whole mail instead of
  // going missing from it.
  return Promise.all(
    attachments.map(async attachment => ({
      filename: attachment.filename,
      contentType: attachment.mimeType,
      ...cidIn(forwarded, attachment),
      content: await readContent(store, attachment),
    })),
  );
}

/** A picture that a forwarded mail shows stays where it is. */
function cidIn(forwarded: string, attachment: StoredAttachment): { cid?: string } {
  const cid = attachment.kind === 'mail' && attachment.contentId;
  // HTML may write the content id plainly or percent-encoded: 'l@x' is looked for as 'cid:l@x' and
  // as 'cid:l%40x'. Without a match the file goes out as an ordinary attachment.
  const ways = cid ? [cid, encodeURIComponent(cid), encodeURI(cid)] : [];
  return cid && ways.some(way => forwarded.includes(`cid:${way}`)) ? { cid } : {};
}

async function readContent(store: MailDatabase, attachment: StoredAttachment): Promise<Buffer> {
  if (attachment.kind === 'mail') return readFile(attachmentPath(store, attachment.attachmentId).path);
  try {
    return await readUpload(store, attachment.uploadId);
  } catch (error) {
    // Only a missing file becomes a refusal that the user can act on; other errors are passed on
    // as they are.
    throw isNoSuchFile(error) ? new Refusal(400, t('mail.upload.gone')) : error;
  }
}
