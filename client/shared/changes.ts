/** Only what the user has changed, so that what others have changed meanwhile stays. */
export function changesOf<Fields extends object>(fields: Fields, stored: object): Partial<Fields> {
  const before = stored as Record<string, unknown>;
  const isChanged = ([name, value]: [string, unknown]) =>
    value !== undefined && JSON.stringify(value || '') !== JSON.stringify(before[name] || '');
  return Object.fromEntries(Object.entries(fields).filter(isChanged)) as Partial<Fields>;
}
