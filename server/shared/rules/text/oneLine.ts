/** The beginning of a text for a line of ours, which it can't end: others may have written it. */
export function oneLine(text: string, maxLength: number): string {
  const line = text.replace(/[\s\p{Cc}]+/gu, ' ').trim();
  return line.length > maxLength ? `${line.slice(0, maxLength).toWellFormed()}…` : line;
}

/** A name for quotation marks of ours, which it can't leave. */
export const quotable = (name: string): string => oneLine(name.replace(/[《》「」]/g, ''), 80);
