const PREFIX = 'vantrel-unsent-doc:';

/**
 * Texts that a closing page couldn't send: because they are too long for its last words, or the backend was away.
 * The next page sends them.
 */
export const unsentTexts = {
  keep: (id: string, text: object): void =>
    tryStorage(() => localStorage.setItem(PREFIX + id, JSON.stringify(text)), undefined),
  drop: (id: string): void => tryStorage(() => localStorage.removeItem(PREFIX + id), undefined),
  all: <Text>(): [id: string, Text][] =>
    tryStorage(
      () =>
        Object.entries(localStorage)
          .filter(([key]) => key.startsWith(PREFIX))
          .map(([key, text]) => [key.slice(PREFIX.length), JSON.parse(text)]),
      [],
    ),
};

/** Browsers may have no room, or refuse the storage altogether. */
function tryStorage<Answer>(use: () => Answer, otherwise: Answer): Answer {
  try {
    return use();
  } catch (error) {
    console.warn('[Docs] Unsent texts are not kept:', error);
    return otherwise;
  }
}
