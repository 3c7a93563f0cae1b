import { replaceFile } from '../../../storage/jsonFile.ts';

const SIZE = 512;
/** In squares. */
const MARGIN = 2;

/** Draws a text as a QR code. Each of its squares has whole pixels, or phones can't read it. */
export async function writeQrCode(file: string, text: string): Promise<void> {
  const [{ encode }, { createCanvas }] = await Promise.all([import('uqr'), import('@napi-rs/canvas')]);
  const { size, data } = encode(text, { border: MARGIN });
  const square = Math.max(Math.floor(SIZE / size), 1);
  const side = Math.max(SIZE, size);
  const start = Math.floor((side - size * square) / 2);
  const canvas = createCanvas(side, side);
  const context = canvas.getContext('2d');
  context.fillStyle = '#fff';
  context.fillRect(0, 0, side, side);
  context.fillStyle = '#000';
  for (const [y, row] of data.entries()) {
    for (const [x, isDark] of row.entries()) {
      if (isDark) context.fillRect(start + x * square, start + y * square, square, square);
    }
  }
  replaceFile(file, canvas.toBuffer('image/png'), { ownerOnly: true });
}
