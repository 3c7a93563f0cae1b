/** Where an address leads that the page wants to open; only other web pages may go to the system's browser. */
export function judgeLink(target: string, workbench: string): 'workbench' | 'outside' | 'nowhere' {
  const url = URL.parse(target);
  if (url?.origin === new URL(workbench).origin) return 'workbench';
  return url && /^https?:$/.test(url.protocol) ? 'outside' : 'nowhere';
}
