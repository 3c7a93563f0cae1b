import type { RequestError } from '../../../shared/api/index.ts';
import { translate as t } from '../../../shared/i18n.ts';

/** Something that a page can't have; it knows failures by their codes. */
export class BridgeFault extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** One that the page may show to its user. */
export const refusal = (code: string, why: string, params: Record<string, unknown> = {}): BridgeFault =>
  new BridgeFault(code, t(`apps.pageFaults.${why}`, params));

export const DOCUMENT_CHANGED = 'DOCUMENT_CHANGED';
export const pageClosed = () => refusal(DOCUMENT_CHANGED, 'closed');

/** What the page is told: the backend's own words, where it has named the failure. */
export function describeFault(error: unknown): { code: string; message: string } {
  if (error instanceof BridgeFault) return { code: error.code, message: error.message };
  const { data, message } = error as RequestError;
  if (data?.code) return { code: String(data.code), message: String(data.error ?? message) };
  return { code: 'INTERNAL', message: message || 'bridge error' };
}
