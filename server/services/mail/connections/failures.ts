import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';

interface ProtocolError extends Error {
  code?: unknown;
  /** What the system said, where the SMTP client has put a code of its own in its place. */
  originalCode?: unknown;
  /** The SMTP command that failed. */
  command?: unknown;
  responseCode?: unknown;
  authenticationFailed?: unknown;
}

/** The code of a failure, if it is a plain word that may be shown. */
export function failureCode(error: unknown): string | undefined {
  if ((error as Error).name === 'TimeoutError') return 'ETIMEDOUT';
  const { code, originalCode = code } = error as ProtocolError;
  return typeof originalCode === 'string' && /^[A-Za-z0-9_-]{1,60}$/.test(originalCode)
    ? originalCode
    : undefined;
}

/** Whether the server refused the user name and password, rather than that it couldn't be asked. */
export function isRefusedLogin(error: unknown): boolean {
  const { authenticationFailed, code, command, responseCode } = error as ProtocolError;
  return authenticationFailed === true || code === 'EAUTH' || command === 'AUTH' || responseCode === 535;
}

/** Why a server can't be used, in words that help to mend it. */
export function publicConnectionError(error: unknown, protocol: 'IMAP' | 'SMTP'): Refusal {
  if (error instanceof Refusal) return error;
  const code = failureCode(error)?.toUpperCase();
  return new Refusal(400, t(`mail.connection.${connectionFault(error)}`, { protocol, code }));
}

/** What is wrong, by the name of its text. */
export function connectionFault(error: unknown): string {
  const code = failureCode(error)?.toUpperCase();
  if (isRefusedLogin(error)) return 'refusedLogin';
  if (!code) return 'failed';
  if (['ENOTFOUND', 'EAI_AGAIN', 'EDNS'].includes(code)) return 'unknownHost';
  if (/CERT|SSL|TLS|UNABLE_TO/.test(code)) return 'badCertificate';
  if (/TIMEOUT|ETIMEDOUT/.test(code)) return 'timeout';
  return 'failedWithCode';
}
