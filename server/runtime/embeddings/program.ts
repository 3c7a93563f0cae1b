import { existsSync, readFileSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import type { Tokenizer } from '@huggingface/tokenizers';
import type { InferenceSession } from 'onnxruntime-node';
import { answerCalls } from '../../shared/programs/remote.ts';
import { chunkText } from './chunkText.ts';
import { type ColourScale, ImageModel } from './imageModel.ts';
import { modelFiles } from './modelFiles.ts';
import type { Picture } from './records.ts';
import { TextModel } from './textModel.ts';
import { countTokens, loadTokenizer } from './tokenizer.ts';

/** Put before a question, so that the model finds what answers it; never before what is stored. */
const QUERY_PREFIX = 'Represent this sentence for searching relevant passages: ';
/** Of the pictures that the image model has learnt from. */
const USUAL_SCALE: ColourScale = {
  mean: [0.48145466, 0.4578275, 0.40821073],
  std: [0.26862954, 0.26130258, 0.27577711],
};

const folder = process.argv[2]!;

const operations = {
  /** The vectors of texts that are to be found. */
  embedTexts: async (texts: string[]) => (await models()).text.embed(texts),
  /** The vector of one text; that of a question finds the texts that answer it. */
  async embedText(text: string, { query = false } = {}) {
    const [vector] = await (await models()).text.embed([query ? QUERY_PREFIX + text : text]);
    return vector!;
  },
  /** The vector with which a text finds pictures. */
  embedTextClip: async (text: string) => (await models()).image.embedText(text),
  embedImage: async (picture: Picture) => (await models()).image.embedPicture(picture),
  /** Cuts a text into the pieces in which it is embedded. */
  chunkText: (text: string) => chunkText(text, tokenCounter()),
  /** Null as long as the tokenizer's file isn't there. */
  countTokens: (text: string) => tokenCounter()?.(text) ?? null,
};

export type Embeddings = typeof operations;

let tokenizer: Tokenizer | null = null;
let loading: Promise<{ text: TextModel; image: ImageModel }> | null = null;

/** Both models, loaded once. A failed attempt is forgotten, so that files which come later are found. */
function models() {
  loading ??= load().catch(error => {
    loading = null;
    throw error;
  });
  return loading;
}

async function load() {
  const startedAt = performance.now();
  const { text, image } = modelFiles(folder);
  const [textSession, textTower, visionTower] = await Promise.all(
    [text.model, image.textModel, image.visionModel].map(openModel),
  );
  const loaded = {
    text: new TextModel(textSession!, textTokenizer()),
    image: new ImageModel(
      visionTower!,
      textTower!,
      loadTokenizer(image.tokenizer, image.tokenizerConfig),
      colourScale(image.preprocessor),
    ),
  };
  const ms = Math.round(performance.now() - startedAt);
  console.log(`[Embeddings] 双模型加载完成（mGTE int8 文本 + CLIP fp32文本/q8视觉塔），耗时 ${ms}ms`);
  return loaded;
}

async function openModel(file: string): Promise<InferenceSession> {
  const { InferenceSession } = await import('onnxruntime-node');
  // With either, a long text asks for more memory at once than there may be.
  return InferenceSession.create(file, { enableCpuMemArena: false, enableMemPattern: false });
}

function textTokenizer(): Tokenizer {
  const { text } = modelFiles(folder);
  tokenizer ??= loadTokenizer(text.tokenizer, text.tokenizerConfig);
  return tokenizer;
}

function tokenCounter(): ((text: string) => number) | undefined {
  if (!tokenizer && !existsSync(modelFiles(folder).text.tokenizer)) return undefined;
  const counting = textTokenizer();
  return text => countTokens(counting, text);
}

function colourScale(file: string): ColourScale {
  if (!existsSync(file)) return USUAL_SCALE;
  const { image_mean: mean, image_std: std } = JSON.parse(readFileSync(file, 'utf8'));
  return mean && std ? { mean, std } : USUAL_SCALE;
}

// The user's own work comes first.
setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
answerCalls(operations);
