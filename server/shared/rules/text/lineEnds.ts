/** With the ends of lines that browsers and models write; programs of Windows write others. */
export const plainEnds = (text: string): string => text.replaceAll('\r\n', '\n');

type LineEnd = '\n' | '\r\n';

/** How most lines of a text end; null for a single one. */
export function lineEndOf(text: string): LineEnd | null {
  const count = text.split('\n').length - 1;
  if (count === 0) return null;
  return (text.split('\r\n').length - 1) * 2 > count ? '\r\n' : '\n';
}

/** A text with the same end at each of its lines. Without one, it stays as it is. */
export const withEnds = (text: string, end: LineEnd | null): string =>
  end ? plainEnds(text).replaceAll('\n', end) : text;
