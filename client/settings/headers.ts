/** Reads HTTP headers typed as a JSON object; nothing typed means none, null means that it isn't one. */
export function readHeaders(text: string): Record<string, string> | null {
  if (!text.trim()) return {};
  try {
    const headers = JSON.parse(text);
    return headers && typeof headers === 'object' && !Array.isArray(headers) ? headers : null;
  } catch {
    return null;
  }
}

export function writeHeaders(headers: Record<string, string>): string {
  return JSON.stringify(headers, null, 2);
}
