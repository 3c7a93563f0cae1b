/** Those of the platform in China and abroad. */
const OFFICIAL_DOMAINS = ['feishu.cn', 'larksuite.com'];

/** A link that a tool has printed, if it leads to the platform; the user never sees any other. */
export function safeConsoleUrl(link: unknown): string | null {
  const url = URL.parse(String(link ?? ''));
  const isOfficial =
    url?.protocol === 'https:' &&
    OFFICIAL_DOMAINS.some(domain => url.hostname === domain || url.hostname.endsWith(`.${domain}`));
  return isOfficial ? url.href : null;
}
