/*
 * Checks how texts are cut and batched, then calls the embeddings with model files written to a
 * temporary folder. That folder starts empty, and the test of missing files relies on it, so it
 * has to run before any other test writes them.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { writeEmbeddingModels } from '../../../testing/embeddingModels.ts';
import { chunkText } from './chunkText.ts';
import { planBatches } from './textModel.ts';

const folder = mkdtempSync(join(tmpdir(), 'models-'));
// Static imports are evaluated before this stub, so the module that takes the folder from the
// configuration is imported dynamically after it.
vi.stubEnv('VANTREL_MODELS_DIR', folder);
const { canEmbed, embeddings, endEmbeddings } = await import('./index.ts');
afterAll(async () => {
  await endEmbeddings();
  rmSync(folder, { recursive: true });
});

describe('chunks without a tokenizer', () => {
  // The budget is 215 characters here: 100 + 2 + 100 makes 202, and a third paragraph would exceed
  // it. In the long line each window starts 172 after the last, so the sixth starts at 860 and
  // holds 140.
  test.each([
    ['paragraphs that fit together', [100, 100, 100], [202, 100]],
    ['a long line in windows that overlap', [1000], [215, 215, 215, 215, 215, 140]],
    ['too little text', [19], []],
    ['little paragraphs that are enough together', [9, 9], [20]],
  ])('%s', (_what, paragraphs, lengths) => {
    for (const lineBreak of ['\n', '\r\n', '\n\n \n']) {
      const text = paragraphs.map(length => 'x'.repeat(length)).join(lineBreak);
      expect(chunkText(text).map(chunk => chunk.length)).toEqual(lengths);
    }
  });

  test('lose no character of a long line', () => {
    const line = Array.from({ length: 500 }, (_, i) => `word${i}`).join(' ');
    const chunks = chunkText(line);
    // Neighbouring pieces share 43 characters, more than the longest word has, so a word cut at
    // one edge is whole in the next piece.
    for (let i = 0; i < 500; i++) expect(chunks.some(chunk => chunk.includes(`word${i}`))).toBe(true);
  });
});

test('texts of like length run together, at most eight', () => {
  expect(planBatches([300, 5, 120])).toEqual([[1, 2, 0]]);
  expect(planBatches(Array(20).fill(9)).map(batch => batch.length)).toEqual([8, 8, 4]);
});

test('the models work as soon as their files are there', async () => {
  expect(canEmbed()).toBe(false);
  await expect(embeddings.embedTexts(['text'])).rejects.toThrow();
  expect(await embeddings.countTokens('text')).toBe(null);
  expect(await embeddings.chunkText('x'.repeat(300))).toHaveLength(2);

  // The failed load above was forgotten, so the same helper process can now load the files.
  writeEmbeddingModels(folder);
  expect(canEmbed()).toBe(true);
  const vectors = await embeddings.embedTexts(['季度财务报告', 'a cat', '财务季度报告', 'x'.repeat(600)]);
  expect(vectors.map(vector => vector.length)).toEqual([512, 512, 512, 512]);
  expect(distance(vectors[0]!, vectors[2]!)).toBeLessThan(0.001);
  expect(distance(vectors[0]!, vectors[1]!)).toBeGreaterThan(1);
  // In the batch this text was filled up to the longest one's length; the mask has to keep that
  // out of its vector.
  expect(distance(vectors[1]!, await embeddings.embedText('a cat'))).toBeLessThan(0.001);
  const asQuestion = 'Represent this sentence for searching relevant passages: a cat';
  expect(await embeddings.embedText('a cat', { query: true })).toEqual(
    await embeddings.embedText(asQuestion),
  );
  // Only the first 511 tokens are read.
  expect(distance(vectors[3]!, await embeddings.embedText('x'.repeat(900)))).toBeLessThan(0.1);

  expect([await embeddings.countTokens(''), await embeddings.countTokens('四个汉字')]).toEqual([0, 4]);
  expect(await embeddings.countTokens('字'.repeat(200_000))).toBe(200_000);
  // With one token per character the window is 510 and the overlap 102, so the second piece starts
  // at 408 and has 192 left.
  expect((await embeddings.chunkText('字'.repeat(600))).map(chunk => chunk.length)).toEqual([510, 192]);
});

test('pictures and the texts that look for them have vectors of length 1', async () => {
  writeEmbeddingModels(folder);
  const picture = new Uint8Array(224 * 224 * 3).fill(200);
  for (const vector of [await embeddings.embedImage(picture), await embeddings.embedTextClip('a cat')]) {
    expect(vector).toHaveLength(512);
    expect(Math.hypot(...vector)).toBeCloseTo(1, 4);
  }
  // Long texts must still differ, which depends on the end mark surviving the cut to 77 ids.
  const [one, other] = await Promise.all(
    ['a', 'b'].map(letter => embeddings.embedTextClip(letter.repeat(90))),
  );
  expect(distance(one!, other!)).toBeGreaterThan(0.1);
});

const distance = (a: Float32Array, b: Float32Array) => Math.hypot(...a.map((number, i) => number - b[i]!));
