import type { RequestError } from '../../../shared/api/index.ts';

/** Something that a page can't have; it knows failures by their codes. */
export class BridgeFault extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

export const DOCUMENT_CHANGED = 'DOCUMENT_CHANGED';
export const pageClosed = () => new BridgeFault(DOCUMENT_CHANGED, '页面已关闭');

/** What the page is told: the backend's own words, where it has named the failure. */
export function describeFault(error: unknown): { code: string; message: string } {
  if (error instanceof BridgeFault) return { code: error.code, message: error.message };
  const { data, message } = error as RequestError;
  if (data?.code) return { code: String(data.code), message: String(data.error ?? message) };
  return { code: 'INTERNAL', message: message || 'bridge error' };
}
