import type { Plandeck } from '../../records/plandecks.ts';

/** Lines that would end the description, or wouldn't belong to it; a backslash in front tells that they do. */
const UNMARKED = /^(\s*)(?=\\*(?:#|<!--|---\s*$))/;
const MARKED = /^\\(?=\\*(?:#|<!--|---$))/;

/** Other texts are indented for this reason, but a description is what people read first. */
export const asWritten = (description: unknown): string =>
  String(description ?? '')
    .split('\n')
    .map(line => line.replace(UNMARKED, '$1\\'))
    .join('\n');

export const asTyped = (line: string): string => line.replace(MARKED, '');

/** The text of a card whose description an earlier version has written without these backslashes. */
export function mendDescription(markdown: string, { name, description }: Partial<Plandeck>): string {
  const place = (text = '') => `\n# ${name ?? ''}\n\n${text}\n\n`;
  return markdown.replace(place(description), () => place(asWritten(description)));
}
