const MAX_ADDRESS_LENGTH = 512;

const SCHEMES: Record<string, string> = {
  PROXY: 'http',
  HTTPS: 'https',
  SOCKS4: 'socks4',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
};

/** The first proxy that a system's list of rules (`PROXY host:port; DIRECT`) names, if any. */
export function parseProxyPac(rules: string | null | undefined): string | undefined {
  for (const rule of (rules ?? '').split(';')) {
    const [keyword = '', address = ''] = rule.trim().split(/\s+/);
    const scheme = Object.hasOwn(SCHEMES, keyword) && SCHEMES[keyword];
    if (!scheme || !address || address.length > MAX_ADDRESS_LENGTH) continue;
    const url = URL.parse(`${scheme}://${address}`);
    if (url?.hostname && url.port) return url.href;
  }
  return undefined;
}
