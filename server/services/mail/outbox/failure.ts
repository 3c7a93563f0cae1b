import { t } from '../../../i18n/index.ts';

interface SmtpError {
  code?: unknown;
  command?: unknown;
  responseCode?: unknown;
  /** Set when every recipient was refused. */
  rejectedErrors?: unknown[];
}

/**
 * Whether a message may have arrived although sending it failed: its text was on the way, and the server has not
 * said that it refuses it.
 */
export function isUncertain(error: unknown, hasTextLeft: boolean): boolean {
  return hasTextLeft && !(error as SmtpError).responseCode;
}

/** What may be told of a failure: never the server's words, which may repeat a secret. */
export function publicSmtpError(error: unknown): string {
  const { code, responseCode, command } = (error as SmtpError).rejectedErrors
    ? { code: undefined, responseCode: 550, command: 'RCPT TO' }
    : (error as SmtpError);
  return [
    t('mail.outbox.failed'),
    code && String(code).slice(0, 80),
    responseCode && t('mail.outbox.serverStatus', { responseCode }),
    command && t('mail.outbox.stage', { command: String(command).slice(0, 40) }),
  ]
    .filter(Boolean)
    .join(' · ');
}
