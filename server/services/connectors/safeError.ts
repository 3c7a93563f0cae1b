import { Refusal } from '../../shared/refusal.ts';

/** What a failure says, without the credentials that tools and platforms repeat in their errors. */
export function safeError(failure: unknown, maxLength = 400): string {
  const message = (failure as Partial<Error> | null)?.message;
  const text = (typeof message === 'string' && message) || String(failure || '') || 'Connector error';
  // Our own words are whole sentences, and may be about tokens.
  const safe = failure instanceof Refusal ? text : hideCredentials(text);
  return safe.slice(0, maxLength);
}

const hideCredentials = (text: string) =>
  text
    .replace(/bearer\s+\S+/gi, 'Bearer [redacted]')
    .replace(/(token|password|secret)=\S+/gi, '$1=[redacted]');
