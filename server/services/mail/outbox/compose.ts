import type { MailAddress } from '../../../shared/records/mail.ts';
import type { OutgoingMessage } from '../types.ts';

/** The finished message. These bytes go to the server and into the Sent folder, so they name nobody in Bcc. */
export async function composeMessage(message: OutgoingMessage, messageId: string): Promise<Buffer> {
  const { default: MailComposer } = await import('nodemailer/lib/mail-composer');
  const { account, draft, to, cc, attachments = [] } = message;
  const composer = new MailComposer({
    from: { name: account.display_name ?? '', address: account.email },
    to: to.map(named),
    cc: cc.map(named),
    subject: draft.subject,
    text: draft.textBody,
    ...(draft.htmlBody && { html: draft.htmlBody }),
    ...(draft.inReplyTo && { inReplyTo: draft.inReplyTo }),
    references: draft.references,
    messageId,
    attachments,
    newline: 'windows',
    // What a draft says is never taken for the name of a file or an address to read from.
    disableFileAccess: true,
    disableUrlAccess: true,
  });
  return composer.compile().build();
}

const named = ({ name, address }: MailAddress) => ({ name, address });
