import { setImmediate as nextTask } from 'node:timers/promises';
import type { Tokenizer } from '@huggingface/tokenizers';
import type { InferenceSession } from 'onnxruntime-node';
import { tokenIds } from './tokenizer.ts';

/** The longest sequence that is given to the model. */
const MAX_IDS = 512;
const END_ID = 2;
const MODEL_DIM = 768;
/** The model is trained so that the beginning of its vectors is a vector by itself. */
const KEPT_DIM = 512;
const BATCH_MAX = 8;
/** The memory of a run grows with the texts and the square of their length. */
const BATCH_L2_CAP = 40e6;

/** Turns texts into vectors, as the model gives them. */
export class TextModel {
  readonly #session: InferenceSession;
  readonly #tokenizer: Tokenizer;

  constructor(session: InferenceSession, tokenizer: Tokenizer) {
    this.#session = session;
    this.#tokenizer = tokenizer;
  }

  /** The vectors in the order of the texts. Between two runs, others get their turn. */
  async embed(texts: string[]): Promise<Float32Array[]> {
    const sequences = texts.map(text => tokenIds(this.#tokenizer, text, MAX_IDS, END_ID));
    const vectors: Float32Array[] = new Array(texts.length);
    for (const batch of planBatches(sequences.map(ids => ids.length))) {
      const results = await this.#run(batch.map(index => sequences[index]!));
      batch.forEach((index, row) => {
        vectors[index] = results[row]!;
      });
      await nextTask();
    }
    return vectors;
  }

  async #run(sequences: number[][]): Promise<Float32Array[]> {
    const { Tensor } = await import('onnxruntime-node');
    const length = Math.max(...sequences.map(ids => ids.length));
    const ids = new BigInt64Array(sequences.length * length);
    const mask = new BigInt64Array(sequences.length * length);
    sequences.forEach((sequence, row) => {
      ids.set(sequence.map(BigInt), row * length);
      mask.fill(1n, row * length, row * length + sequence.length);
    });
    const shape = [sequences.length, length];
    const outputs = await this.#session.run({
      input_ids: new Tensor('int64', ids, shape),
      attention_mask: new Tensor('int64', mask, shape),
    });
    try {
      const embeddings = outputs.sentence_embedding!.data as Float32Array;
      return sequences.map((_, row) => embeddings.slice(row * MODEL_DIM, row * MODEL_DIM + KEPT_DIM));
    } finally {
      for (const tensor of Object.values(outputs)) tensor.dispose();
    }
  }
}

/** Which texts run together, by their lengths: similar ones, so that little is filled up. */
export function planBatches(lengths: number[]): number[][] {
  const order = lengths.map((_, index) => index).sort((a, b) => lengths[a]! - lengths[b]!);
  const batches: number[][] = [];
  for (const index of order) {
    const batch = batches.at(-1);
    const size = (batch?.length ?? 0) + 1;
    if (batch && size <= BATCH_MAX && size * lengths[index]! ** 2 <= BATCH_L2_CAP) batch.push(index);
    else batches.push([index]);
  }
  return batches;
}
