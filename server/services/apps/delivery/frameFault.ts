import { t } from '../../../i18n/index.ts';
import { normalizeError } from '../logs/index.ts';

const ANSWER_MS = 10_000;

/**
 * What keeps the page that a program serves from being there in its frame, which loads all the same; empty when nothing
 * does.
 */
export async function findFrameFault(address: string): Promise<string> {
  try {
    const signal = AbortSignal.timeout(ANSWER_MS);
    const { ok, status, headers, body } = await fetch(address, { headers: { Accept: 'text/html' }, signal });
    await body?.cancel();
    if (!ok) return `HTTP ${status}`;
    const [, ancestors] =
      /frame-ancestors\s+([^;,]*)/i.exec(headers.get('Content-Security-Policy') ?? '') ?? [];
    const isRefused = ancestors ? /^'(none|self)'\s*$/i.test(ancestors) : headers.has('X-Frame-Options');
    return isRefused ? t('appVerification.frameRefused') : '';
  } catch (error) {
    return normalizeError(error).error;
  }
}
