import { failure } from './failures.ts';

const LONGEST = 4096;

/** The address of a web page, in its usual form. */
export function normalizeUrl(value: unknown): string {
  const url = URL.parse(String(value ?? ''));
  if (url && /^https?:$/.test(url.protocol) && url.href.length <= LONGEST) return url.href;
  throw failure('INVALID_URL', '浏览器只支持有效的 HTTP(S) 地址');
}
