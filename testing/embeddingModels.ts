/*
 * Writes tokenizers as JSON and models as ONNX files, encoded by hand as protocol buffers. The
 * tokenizer turns characters into ids, and the text model adds up one fixed vector for each id;
 * the image model averages pixels. `textModel` and `visionModel` describe their graphs with
 * `node`, `constant` and `port`, which rest on `part` and `value` for the bytes.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The numbers by which ONNX names the types of elements.
 */
const FLOAT = 1;
const INT64 = 7;

/**
 * Writes embedding models of a few megabytes where the backend looks for the real ones. Their vectors have the real
 * sizes and tell texts apart by their characters, so that texts with the same words are near to each other.
 */
export function writeEmbeddingModels(folder: string): void {
  const text = join(folder, 'onnx-community', 'gte-multilingual-base');
  const image = join(folder, 'tests', 'clip-vit-base-patch32');
  for (const model of [text, image]) mkdirSync(join(model, 'onnx'), { recursive: true });
  writeFileSync(join(text, 'tokenizer.json'), JSON.stringify(tokenizer('<s>', '</s>')));
  writeFileSync(join(text, 'onnx', 'model_int8.onnx'), textModel(768, 'sentence_embedding'));
  writeFileSync(join(image, 'tokenizer.json'), JSON.stringify(tokenizer('<|startoftext|>', '<|endoftext|>')));
  writeFileSync(join(image, 'onnx', 'text_model.onnx'), textModel(512, 'text_embeds'));
  writeFileSync(join(image, 'onnx', 'vision_model_quantized.onnx'), visionModel());
}

/** Every character is a token. */
function tokenizer(start: string, end: string): object {
  const range = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, i) => String.fromCodePoint(from + i));
  // The id of a token is its place in this list, so `unk_id` 3 below depends on the order of the
  // first four. The space gets 4, and `A` (0x41) gets 4 + 33 = 37. The end of a range is left out.
  const vocab = [start, '<pad>', end, '<unk>', ...range(0x20, 0x7f), ...range(0x4e00, 0x9fa6)];
  const special = (content: string) => ({
    id: vocab.indexOf(content),
    content,
    special: true,
    single_word: false,
    lstrip: false,
    rstrip: false,
    normalized: false,
  });
  const token = (id: string) => ({ SpecialToken: { id, type_id: 0 } });
  return {
    version: '1.0',
    added_tokens: [special(start), special(end)],
    normalizer: null,
    pre_tokenizer: null,
    decoder: null,
    model: { type: 'Unigram', unk_id: 3, vocab: vocab.map(content => [content, -1]) },
    post_processor: {
      type: 'TemplateProcessing',
      single: [token(start), { Sequence: { id: 'A', type_id: 0 } }, token(end)],
      pair: [],
      special_tokens: Object.fromEntries(
        [start, end].map(id => [id, { id, ids: [vocab.indexOf(id)], tokens: [id] }]),
      ),
    },
  };
}

/** The sum of a random vector for each id. */
function textModel(dim: number, output: string): Buffer {
  // Ids wrap around at this size, which keeps the table small: id 1037 shares the vector of id 37.
  const vocab = 1000;
  // `Gather` gives batch × length × dim. The mask gets a third axis to fit, so that padding is
  // multiplied by zero, and `ReduceSum` over axis 1 takes the length away. The order of the tokens
  // has no influence on the sum.
  return onnx([
    node('Mod', ['input_ids', 'V'], 'ids'),
    node('Gather', ['E', 'ids'], 'h'),
    node('Cast', ['attention_mask'], 'm', [intAttribute('to', FLOAT)]),
    node('Unsqueeze', ['m', 'two'], 'm3'),
    node('Mul', ['h', 'm3'], 'x'),
    node('ReduceSum', ['x', 'one'], output, [intAttribute('keepdims', 0)]),
    constant('E', [vocab, dim], noise(vocab * dim)),
    constant('one', [1], BigInt64Array.of(1n)),
    constant('two', [1], BigInt64Array.of(2n)),
    constant('V', [1], BigInt64Array.of(BigInt(vocab))),
    port(11, 'input_ids', INT64, ['b', 'l']),
    port(11, 'attention_mask', INT64, ['b', 'l']),
    port(12, output, FLOAT, ['b', dim]),
  ]);
}

/** The means of squares of 16 × 16 pixels, the first 512. */
function visionModel(): Buffer {
  // An image of 224 × 224 gives 14 × 14 means for each of 3 channels, 588 in all once flattened.
  // The slice keeps 0 to 511, so that images have as many dimensions as the texts of
  // `text_embeds`.
  return onnx([
    node('AveragePool', ['pixel_values'], 'p', [
      intsAttribute('kernel_shape', [16, 16]),
      intsAttribute('strides', [16, 16]),
    ]),
    node('Flatten', ['p'], 'f'),
    node('Slice', ['f', 'from', 'to', 'axis'], 'image_embeds'),
    constant('from', [1], BigInt64Array.of(0n)),
    constant('to', [1], BigInt64Array.of(512n)),
    constant('axis', [1], BigInt64Array.of(1n)),
    port(11, 'pixel_values', FLOAT, ['b', 3, 224, 224]),
    port(12, 'image_embeds', FLOAT, ['b', 512]),
  ]);
}

/**
 * The seed is fixed, so each call gives the same numbers and vectors stay comparable between runs.
 * The seed stays between 1 and 2147483646, which keeps the results between -0.5 and 0.5; the
 * products stay small enough to be exact.
 */
function noise(length: number): Float32Array {
  let seed = 1;
  return Float32Array.from({ length }, () => {
    seed = (seed * 16807) % 2147483647;
    return seed / 2147483647 - 0.5;
  });
}

// The parts of a model file, as protocol buffers: each has a number, and a value or a length with its bytes.
const varint = (n: number): number[] => (n < 128 ? [n] : [(n % 128) | 128, ...varint(Math.floor(n / 128))]);
/**
 * A key is the field times 8, plus 0 for a plain number. `value(20, 2)` has the key 160, which
 * takes two bytes: 160, 1, and then 2.
 */
const value = (field: number, n: number) => Buffer.from([...varint(field * 8), ...varint(n)]);
/**
 * Adds 2 to the key, for content with a length. `part(2, 'g')` becomes 18, 1, 103. The length
 * counts bytes, after a string has been encoded.
 */
function part(field: number, content: string | Uint8Array | Uint8Array[]): Buffer {
  const bytes = Array.isArray(content) ? Buffer.concat(content) : Buffer.from(content as string);
  return Buffer.concat([Buffer.from([...varint(field * 8 + 2), ...varint(bytes.length)]), bytes]);
}

/**
 * Wraps the graph, here named `g`, with the version of the format (8) and that of the operators
 * (17).
 */
const onnx = (graph: Buffer[]) =>
  Buffer.concat([value(1, 8), part(7, [part(2, 'g'), ...graph]), part(8, [value(2, 17)])]);
const node = (operator: string, inputs: string[], output: string, attributes: Buffer[] = []) =>
  part(1, [...inputs.map(name => part(1, name)), part(2, output), part(4, operator), ...attributes]);
/**
 * Field 20 tells which kind of value the attribute holds; it has to match the field used for the
 * value.
 */
const intAttribute = (name: string, n: number) => part(5, [part(1, name), value(3, n), value(20, 2)]);
const intsAttribute = (name: string, list: number[]) =>
  part(5, [part(1, name), ...list.map(n => value(8, n)), value(20, 7)]);
/**
 * Takes the whole buffer beneath `data`, so the array must own its buffer and not be a view into a
 * larger one.
 */
const constant = (name: string, shape: number[], data: Float32Array | BigInt64Array) =>
  part(5, [
    ...shape.map(n => value(1, n)),
    value(2, data instanceof Float32Array ? FLOAT : INT64),
    part(8, name),
    part(9, Buffer.from(data.buffer)),
  ]);
/**
 * Field 11 makes it an input of the graph, 12 an output. A number is a fixed size; a name such as
 * `b` leaves the size open.
 */
function port(field: number, name: string, type: number, shape: (string | number)[]): Buffer {
  const dimensions = shape.map(size => part(1, [typeof size === 'number' ? value(1, size) : part(2, size)]));
  return part(field, [part(1, name), part(2, [part(1, [value(1, type), part(2, dimensions)])])]);
}
