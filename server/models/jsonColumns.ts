import { isRecord } from '../shared/isRecord.ts';

/** The list in a JSON column; a damaged one doesn't keep its row from being read. */
export function readList<Item>(json: string | null, fallback: Item[] = []): Item[] {
  const value = read(json);
  return Array.isArray(value) ? value : fallback;
}

/** The object in a JSON column, if there is one. */
export function readRecord<Shape extends object>(json: string | null): Shape | null {
  const value = read(json);
  return isRecord(value) ? (value as Shape) : null;
}

function read(json: string | null): unknown {
  try {
    return json ? JSON.parse(json) : null;
  } catch {
    return null;
  }
}
