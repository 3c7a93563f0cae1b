/** What only Markdown needs. */
const MARKS = /\*\*|`+|^#+ |^> /gm;

/** The beginning of a message for a place that shows a line or two of it. */
export function plainStart(text: string, length = 300): string {
  return text.slice(0, length).replace(MARKS, '');
}
