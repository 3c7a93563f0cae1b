import type { MailAttachment, MailMessage } from '../../../server/shared/records/mail.ts';
import { contentId, decoded } from './cleanHtml.ts';

/** The pictures that the text of a mail shows by itself; whatever else came with it is listed below. */
export function inlinePictures({
  html,
  attachments,
}: Pick<MailMessage, 'html' | 'attachments'>): MailAttachment[] {
  const shown = new Set(
    [...html.matchAll(/\bcid:([^"'\s<>]{1,998})/gi)].map(([, id = '']) => contentId(decoded(id))),
  );
  return attachments.filter(
    ({ contentId: id, mimeType, available }) =>
      id && available && mimeType.startsWith('image/') && shown.has(contentId(id)),
  );
}
