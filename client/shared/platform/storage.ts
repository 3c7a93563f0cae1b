/** Reads an object that the page has kept; storage that is missing or damaged counts as empty. */
export function readStored<T>(key: string): Record<string, T> {
  try {
    return parseStored(localStorage.getItem(key));
  } catch {
    return {};
  }
}

/** The same for what an event tells of the storage. */
export function parseStored<T>(text: string | null): Record<string, T> {
  try {
    const value = JSON.parse(text ?? '{}');
    return value && typeof value === 'object' ? value : {};
  } catch {
    return {};
  }
}

export function writeStored(key: string, value: object): void {
  try {
    localStorage.setItem(key, JSON.stringify(value));
  } catch {
    // A full or forbidden storage only means that a reload forgets this.
  }
}

/** Keeps one entry of such an object, or forgets it: another window may have written the others meanwhile. */
export function writeEntry(key: string, entry: string, value?: unknown): void {
  const { [entry]: _before, ...others } = readStored(key);
  writeStored(key, value === undefined ? others : { ...others, [entry]: value });
}
