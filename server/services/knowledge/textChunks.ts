import { canEmbed, embeddings } from '../../runtime/embeddings/index.ts';
import { textParts } from './textParts.ts';

export interface TextChunk {
  text: string;
  /** Null as long as nothing can make one. */
  vector: Float32Array | null;
}

const EMBEDDED_AT_ONCE = 64;

/** The pieces in which a text is found, each with its vector. */
export async function makeTextChunks(text: string): Promise<TextChunk[]> {
  return (await Array.fromAsync(textChunks(text))).flat();
}

/** The same in portions: those of a large file needn't be in memory all at once. */
export async function* textChunks(text: string): AsyncGenerator<TextChunk[]> {
  for (const part of textParts(text)) {
    const texts = await embeddings.chunkText(part);
    if (canEmbed()) yield* withVectors(texts);
    else yield texts.map(text => ({ text, vector: null }));
  }
}

async function* withVectors(texts: string[]): AsyncGenerator<TextChunk[]> {
  for (let start = 0; start < texts.length; start += EMBEDDED_AT_ONCE) {
    const portion = texts.slice(start, start + EMBEDDED_AT_ONCE);
    const vectors = await embeddings.embedTexts(portion);
    yield portion.map((text, index) => ({ text, vector: vectors[index]! }));
  }
}
