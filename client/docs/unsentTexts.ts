const PREFIX = 'vantrel-unsent-doc:';

/**
 * Texts that a closing page couldn't send: because they are too long for its last words, or the backend was away.
 * The next page sends them.
 */
export const unsentTexts = {
  keep(id: string, text: object): void {
    try {
      localStorage.setItem(PREFIX + id, JSON.stringify(text));
    } catch (error) {
      console.warn('[Docs] No room for an unsent text:', error);
    }
  },
  drop: (id: string): void => localStorage.removeItem(PREFIX + id),
  all: <Text>(): [id: string, Text][] =>
    Object.keys(localStorage)
      .filter(key => key.startsWith(PREFIX))
      .map(key => [key.slice(PREFIX.length), JSON.parse(localStorage.getItem(key) ?? 'null')]),
};
