export interface JsonPiece {
  text: string;
  /** A key, a text, or another value; none for what stands between them. */
  kind?: 'k' | 's' | 'n';
}

/** Colouring more than this takes longer than anybody would read it. */
const MAX_COLOURED = 100_000;
const TOKEN = /("(?:\\.|[^"\\])*")(\s*:)?|\b(?:true|false|null)\b|-?\d[\d.eE+-]*/g;

/** A value as indented JSON, cut where its colours change. */
export function jsonPieces(value: unknown): JsonPiece[] {
  const text = JSON.stringify(value, null, 2) ?? String(value);
  if (text.length > MAX_COLOURED) return [{ text }];
  const pieces: JsonPiece[] = [];
  let end = 0;
  for (const match of text.matchAll(TOKEN)) {
    const [token, quoted, colon] = match;
    pieces.push({ text: text.slice(end, match.index) });
    pieces.push({ text: quoted ?? token, kind: quoted ? (colon ? 'k' : 's') : 'n' });
    end = match.index + (quoted ?? token).length;
  }
  return [...pieces, { text: text.slice(end) }];
}
