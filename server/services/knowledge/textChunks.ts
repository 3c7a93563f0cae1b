import { canEmbed, embeddings } from '../../runtime/embeddings/index.ts';

export interface TextChunk {
  text: string;
  /** Null as long as nothing can make one. */
  vector: Float32Array | null;
}

/** Handed over as a whole, a long text would keep everything else waiting. */
const PART_LENGTH = 400_000;
const EMBEDDED_AT_ONCE = 64;

/** The pieces in which a text is found, each with its vector. */
export async function makeTextChunks(text: string): Promise<TextChunk[]> {
  const texts: string[] = [];
  for (const part of partsOf(text)) texts.push(...(await embeddings.chunkText(part)));
  if (!canEmbed()) return texts.map(text => ({ text, vector: null }));
  const chunks: TextChunk[] = [];
  for (let start = 0; start < texts.length; start += EMBEDDED_AT_ONCE) {
    const portion = texts.slice(start, start + EMBEDDED_AT_ONCE);
    const vectors = await embeddings.embedTexts(portion);
    chunks.push(...portion.map((text, index) => ({ text, vector: vectors[index]! })));
  }
  return chunks;
}

/** Cuts between lines, as far as there are any. */
function* partsOf(text: string): Generator<string> {
  let start = 0;
  while (text.length - start > PART_LENGTH) {
    const lineEnd = text.lastIndexOf('\n', start + PART_LENGTH);
    const end = lineEnd > start ? lineEnd : start + PART_LENGTH;
    yield text.slice(start, end);
    start = end;
  }
  yield text.slice(start);
}
