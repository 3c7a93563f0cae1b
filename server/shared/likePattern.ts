/** For `LIKE ? ESCAPE '\'`: finds a text wherever it stands, and nothing but this text. */
export const likePattern = (text: string): string => `%${text.replace(/[\\%_]/g, '\\$&')}%`;
