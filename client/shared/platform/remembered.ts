const YEAR_S = 365 * 24 * 60 * 60;

/**
 * What the page must know before the backend has answered, so that it starts in its own look. Cookies hold it,
 * because local storage belongs to the backend's port, and that may be another one after a restart.
 */
export function remember(name: string, value: string): void {
  // biome-ignore lint/suspicious/noDocumentCookie: not every browser has the cookie store
  document.cookie = `${name}=${encodeURIComponent(value)}; path=/; max-age=${YEAR_S}; samesite=strict`;
}

export function recall(name: string): string {
  const entry = document.cookie.split('; ').find(entry => entry.startsWith(`${name}=`));
  return decodeURIComponent(entry?.slice(name.length + 1) ?? '');
}
