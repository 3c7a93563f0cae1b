import { isRecord } from './isRecord.ts';

/** The same value with all keys in it in camel case, at every depth: `media_type` becomes `mediaType`. */
export function camelKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(camelKeys);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase()),
      camelKeys(member),
    ]),
  );
}
