/*
 * Rounds a plain square picture in both ways and reads the opacity along the diagonal of the
 * result, where the round corner shows first.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { roundPicture } from './roundedPicture.ts';

/** How opaque a picture is at some places of its diagonal, from 0 to 255. */
async function readDiagonal(png: Buffer, places: number[]): Promise<number[]> {
  const context = createCanvas(512, 512).getContext('2d');
  context.drawImage(await loadImage(png), 0, 0);
  return places.map(place => context.getImageData(place, place, 1, 1).data[3]!);
}

test('rounds a picture, and leaves it room in the dock', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-picture-'));
  const file = join(folder, 'icon.png');
  const canvas = createCanvas(100, 100);
  // Opaque up to its edges, so transparency in the result can only come from the rounding or the
  // frame.
  canvas.getContext('2d').fillRect(0, 0, 100, 100);
  writeFileSync(file, canvas.toBuffer('image/png'));
  // The arc crosses the diagonal at about 34 without the dock (115 × 0.29) and at about 77 with it
  // (50 + 93 × 0.29), hence the change between 20 and 40, then between 70 and 90.
  const places = [20, 40, 70, 90, 256];
  expect(await readDiagonal(await roundPicture(file, { forDock: false }), places)).toEqual([
    0, 255, 255, 255, 255,
  ]);
  expect(await readDiagonal(await roundPicture(file, { forDock: true }), places)).toEqual([
    0, 0, 0, 255, 255,
  ]);
  rmSync(folder, { recursive: true });
});
