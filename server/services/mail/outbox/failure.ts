import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { connectionFault, failureCode } from '../connections/failures.ts';

const SMTP = { protocol: 'SMTP' };

interface SmtpError {
  code?: unknown;
  command?: unknown;
  responseCode?: unknown;
  /** What the server said. */
  response?: unknown;
  /** Set when every recipient was refused. */
  rejectedErrors?: { recipient?: string }[];
}

/**
 * Whether a message may have arrived although sending it failed: its text was on the way, and the server has not
 * said that it refuses it.
 */
export function isUncertain(error: unknown, hasTextLeft: boolean): boolean {
  return hasTextLeft && !(error as SmtpError).responseCode;
}

/** What may be told of a failure: never the server's words, which may repeat a secret. */
export function publicSmtpError(error: unknown, hasTextLeft: boolean): string {
  if (error instanceof Refusal) return error.message;
  if (connectionFault(error) === 'badCertificate') return t('mail.connection.badCertificate', SMTP);
  if (isAway(error)) return t(`mail.outbox.${hasTextLeft ? 'brokeOff' : 'noConnection'}`);
  const { rejectedErrors } = error as SmtpError;
  const { code, responseCode, command } = rejectedErrors
    ? { code: undefined, responseCode: 550, command: 'RCPT TO' }
    : (error as SmtpError);
  const refused = (rejectedErrors ?? []).flatMap(({ recipient }) => recipient ?? []);
  return [
    t('mail.outbox.failed'),
    isTooLarge(error as SmtpError) && t('mail.outbox.tooLarge'),
    connectionFault(error) === 'refusedLogin' && t('mail.outbox.refusedLogin'),
    code && String(code).slice(0, 80),
    responseCode && t('mail.outbox.serverStatus', { responseCode }),
    command && t('mail.outbox.stage', { command: String(command).slice(0, 40) }),
    refused.length > 0 && t('mail.outbox.refused', { people: refused.join(', ') }),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Whether the server couldn't be asked any more, or not at all: there is no network, or no way to it. */
function isAway(error: unknown): boolean {
  const { responseCode, rejectedErrors } = error as SmtpError;
  const hasNoLine = /^E(?:CONN|SOCKET|HOST|NET|PIPE|DNS|NOTFOUND|AI_AGAIN|TIMEDOUT|ADDRNOTAVAIL)/;
  return !responseCode && !rejectedErrors && hasNoLine.test(failureCode(error) ?? '');
}

/** Some servers say before the message how large it may be, others once they have it. */
function isTooLarge({ code, responseCode, command, response, rejectedErrors }: SmtpError): boolean {
  if (rejectedErrors) return false;
  if (!responseCode) return code === 'EMESSAGE' && command === 'MAIL FROM';
  const words = String(response);
  // The same number tells that a mailbox is full.
  if (responseCode === 552) return !/\b5\.2\.2\b/.test(words);
  return /\b5\.3\.4\b|too (?:big|large)|size (?:limit|exceed)/i.test(words);
}
