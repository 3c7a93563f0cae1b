import { type Canvas, createCanvas, type Image, loadImage } from '@napi-rs/canvas';
import { PICTURE_SIZE, type Picture } from '../../../../runtime/embeddings/records.ts';
import { FileError } from '../fileError.ts';

/** Photos of phones are larger than any text in them needs. */
const MAX_SIDE = 4000;

/** A picture file on white, as text recognition needs it. */
export async function openPicture(bytes: Buffer): Promise<Canvas> {
  const image = await loadImage(bytes).catch(error => {
    throw new FileError('damaged', error);
  });
  const scale = Math.min(1, MAX_SIDE / Math.max(image.width, image.height));
  const canvas = whiteCanvas(image.width * scale, image.height * scale);
  canvas.getContext('2d').drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

export function whiteCanvas(width: number, height: number): Canvas {
  const canvas = createCanvas(Math.max(1, Math.ceil(width)), Math.max(1, Math.ceil(height)));
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  return canvas;
}

/** The middle of a picture in the size in which the image model looks at it. */
export function toPicture(source: Canvas | Image): Picture {
  const side = Math.min(source.width, source.height);
  const context = createCanvas(PICTURE_SIZE, PICTURE_SIZE).getContext('2d');
  context.imageSmoothingQuality = 'high';
  context.drawImage(
    source,
    (source.width - side) / 2,
    (source.height - side) / 2,
    side,
    side,
    0,
    0,
    PICTURE_SIZE,
    PICTURE_SIZE,
  );
  const { data } = context.getImageData(0, 0, PICTURE_SIZE, PICTURE_SIZE);
  return new Uint8Array(PICTURE_SIZE * PICTURE_SIZE * 3).map(
    (_, i) => data[Math.floor(i / 3) * 4 + (i % 3)]!,
  );
}
