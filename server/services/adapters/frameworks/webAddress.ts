/** Where an outside framework answers web requests: its address may have been given as that of a WebSocket. */
export function webAddress(url = ''): string | null {
  const given = URL.parse(url);
  if (!given?.host) return null;
  const scheme = /^(https|wss):$/.test(given.protocol) ? 'https' : 'http';
  return `${scheme}://${given.host}${given.pathname.replace(/\/$/, '')}`;
}
