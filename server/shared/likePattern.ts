/** For `LIKE ? ESCAPE '\'`: finds a text wherever it stands, and nothing but this text. */
export const likePattern = (text: string): string => `%${text.replace(/[\\%_]/g, '\\$&')}%`;

/** The ways in which a text may be stored: letters and their accents together, or one by one as Macs do it. */
export const storedForms = (text: string): string[] => [
  ...new Set([text.normalize('NFC'), text.normalize('NFD')]),
];

/** An SQL condition with its values: the text stands somewhere in one of the columns, in whatever form. */
export function holdsText(columns: readonly string[], text: string): [sql: string, ...values: string[]] {
  const patterns = storedForms(text).map(likePattern);
  const conditions = columns.flatMap(column => patterns.map(() => `${column} LIKE ? ESCAPE '\\'`));
  return [`(${conditions.join(' OR ')})`, ...columns.flatMap(() => patterns)];
}
