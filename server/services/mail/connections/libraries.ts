/** What speaks the protocols. It costs 150 ms and 50 MB, which only those pay who have a mail account. */
export function loadMailLibraries(): Promise<MailLibraries> {
  loading ??= load();
  return loading;
}

export type MailLibraries = Awaited<ReturnType<typeof load>>;

let loading: Promise<MailLibraries> | undefined;

async function load() {
  const [{ ImapFlow }, { MailParser }, { default: SMTPConnection }, { default: MailComposer }] =
    await Promise.all([
      import('imapflow'),
      import('mailparser'),
      import('nodemailer/lib/smtp-connection'),
      import('nodemailer/lib/mail-composer'),
    ]);
  return { ImapFlow, MailParser, SMTPConnection, MailComposer };
}
