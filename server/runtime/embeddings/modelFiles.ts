import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

/** Where the files of both models lie, below one folder that belongs to whoever publishes them. */
export interface ModelFiles {
  text: { tokenizer: string; tokenizerConfig: string; model: string };
  image: {
    tokenizer: string;
    tokenizerConfig: string;
    preprocessor: string;
    textModel: string;
    visionModel: string;
  };
}

const TEXT_MODEL = join('onnx-community', 'gte-multilingual-base');
const IMAGE_MODEL = 'clip-vit-base-patch32';

export function modelFiles(folder: string): ModelFiles {
  const text = join(folder, TEXT_MODEL);
  const image = join(folder, findPublisher(folder), IMAGE_MODEL);
  return {
    text: {
      tokenizer: join(text, 'tokenizer.json'),
      tokenizerConfig: join(text, 'tokenizer_config.json'),
      model: join(text, 'onnx', 'model_int8.onnx'),
    },
    image: {
      tokenizer: join(image, 'tokenizer.json'),
      tokenizerConfig: join(image, 'tokenizer_config.json'),
      preprocessor: join(image, 'preprocessor_config.json'),
      // In 8 bits, Chinese questions find other pictures than they should.
      textModel: join(image, 'onnx', 'text_model.onnx'),
      visionModel: join(image, 'onnx', 'vision_model_quantized.onnx'),
    },
  };
}

/** The files without which nothing can be embedded and that aren't there. */
export function missingModelFiles(folder: string): string[] {
  const { text, image } = modelFiles(folder);
  const needed = [text.tokenizer, text.model, image.tokenizer, image.textModel, image.visionModel];
  return needed.filter(file => !existsSync(file));
}

/** The image model is published by several; its folder may also lie in the models' folder itself. */
function findPublisher(folder: string): string {
  try {
    return ['', ...readdirSync(folder)].find(name => existsSync(join(folder, name, IMAGE_MODEL))) ?? '';
  } catch {
    return '';
  }
}
