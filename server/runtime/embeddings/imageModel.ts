import type { Tokenizer } from '@huggingface/tokenizers';
import type { InferenceSession } from 'onnxruntime-node';
import { PICTURE_SIZE, type Picture } from './records.ts';
import { tokenIds } from './tokenizer.ts';

const MAX_IDS = 77;
/** The model looks at what stands at this mark: without it, all long texts would have one and the same vector. */
const END_ID = 49_407;

/** How far each colour of a picture is from the mean of those that the model has learnt from. */
export interface ColourScale {
  mean: number[];
  std: number[];
}

/** Turns pictures, and the texts that look for them, into vectors of length 1. */
export class ImageModel {
  readonly #vision: InferenceSession;
  readonly #text: InferenceSession;
  readonly #tokenizer: Tokenizer;
  readonly #scale: ColourScale;

  constructor(vision: InferenceSession, text: InferenceSession, tokenizer: Tokenizer, scale: ColourScale) {
    this.#vision = vision;
    this.#text = text;
    this.#tokenizer = tokenizer;
    this.#scale = scale;
  }

  async embedText(text: string): Promise<Float32Array> {
    const { Tensor } = await import('onnxruntime-node');
    const ids = tokenIds(this.#tokenizer, text, MAX_IDS, END_ID);
    if (ids.at(-1) !== END_ID) ids.push(END_ID);
    const shape = [1, ids.length];
    const inputs = {
      input_ids: new Tensor('int64', BigInt64Array.from(ids, BigInt), shape),
      attention_mask: new Tensor('int64', new BigInt64Array(ids.length).fill(1n), shape),
    };
    // Not every export of the model asks for a mask.
    const feeds = Object.entries(inputs).filter(([name]) => this.#text.inputNames.includes(name));
    return vectorOf(this.#text, 'text_embeds', Object.fromEntries(feeds));
  }

  async embedPicture(picture: Picture): Promise<Float32Array> {
    const { Tensor } = await import('onnxruntime-node');
    const pixels = PICTURE_SIZE * PICTURE_SIZE;
    const values = new Float32Array(3 * pixels);
    for (const colour of [0, 1, 2]) {
      const mean = this.#scale.mean[colour]!;
      const std = this.#scale.std[colour]!;
      for (let i = 0; i < pixels; i++) {
        values[colour * pixels + i] = (picture[3 * i + colour]! / 255 - mean) / std;
      }
    }
    const pixel_values = new Tensor('float32', values, [1, 3, PICTURE_SIZE, PICTURE_SIZE]);
    return vectorOf(this.#vision, 'image_embeds', { pixel_values });
  }
}

async function vectorOf(
  session: InferenceSession,
  output: string,
  feeds: InferenceSession.FeedsType,
): Promise<Float32Array> {
  const outputs = await session.run(feeds);
  try {
    const values = outputs[output]!.data as Float32Array;
    const norm = Math.hypot(...values) || 1;
    return values.map(value => value / norm);
  } finally {
    for (const tensor of Object.values(outputs)) tensor.dispose();
  }
}
