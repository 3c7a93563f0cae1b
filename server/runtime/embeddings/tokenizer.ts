import { existsSync, readFileSync } from 'node:fs';
import { Tokenizer } from '@huggingface/tokenizers';

/** Longer pieces overflow the tokenizer's stack, and take it much longer than their parts. */
const LONGEST_PIECE = 20_000;

export function loadTokenizer(file: string, configFile: string): Tokenizer {
  const read = (path: string) => JSON.parse(readFileSync(path, 'utf8'));
  return new Tokenizer(read(file), existsSync(configFile) ? read(configFile) : {});
}

/** The tokens of a text without the marks for its beginning and end. */
export function countTokens(tokenizer: Tokenizer, text: string): number {
  let count = 0;
  for (let start = 0; start < text.length; start += LONGEST_PIECE) {
    const piece = text.slice(start, start + LONGEST_PIECE);
    count += tokenizer.encode(piece, { add_special_tokens: false }).ids.length;
  }
  return count;
}

/** The ids of a text with both marks; of a long one the first `limit`, the last of which is the mark for the end. */
export function tokenIds(tokenizer: Tokenizer, text: string, limit: number, endId: number): number[] {
  const { ids } = tokenizer.encode(text.slice(0, LONGEST_PIECE));
  return ids.length <= limit ? ids : [...ids.slice(0, limit - 1), endId];
}
