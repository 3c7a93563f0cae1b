/** Only what the user has changed, so that what others have changed meanwhile stays. */
export function changesOf<Fields extends object>(fields: Fields, stored: object): Partial<Fields> {
  const before = stored as Record<string, unknown>;
  const isChanged = ([name, value]: [string, unknown]) =>
    value !== undefined && JSON.stringify(value || '') !== JSON.stringify(before[name] || '');
  return Object.fromEntries(Object.entries(fields).filter(isChanged)) as Partial<Fields>;
}

/** A record that others have changed since `before`, with what was changed here. */
export function mergeFields<Fields extends object>(mine: Fields, theirs: Fields, before: Fields): Fields {
  const textOf = (fields: Fields, name: string) => JSON.stringify(fields[name as keyof Fields] ?? '');
  const own = Object.entries(mine).filter(([name]) => textOf(mine, name) !== textOf(before, name));
  return { ...theirs, ...Object.fromEntries(own) };
}
