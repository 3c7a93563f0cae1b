export type Dictionary<Value> = Record<string, Value>;

/** A map that is keyed by what comes from outside: no key, not even `constructor`, finds what was never put in. */
export function dictionary<Value>(entries: Record<string, Value> = {}): Dictionary<Value> {
  return Object.assign(Object.create(null), entries);
}
