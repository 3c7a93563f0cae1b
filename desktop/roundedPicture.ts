/*
 * Draws a picture file, scaled and centred, through a rounded square onto a transparent canvas.
 */
import { createCanvas, type Image, loadImage } from '@napi-rs/canvas';

const BRAND_ICON_SIZE = 512;
const BRAND_ICON_RADIUS = 115;
/** In the dock, icons stand in the middle of an empty frame. */
const MAC_DOCK_CONTENT_SIZE = 412;
const MAC_DOCK_CONTENT_RADIUS = 93;

/** A picture of 512 × 512 pixels with round corners, as PNG. */
export async function roundPicture(file: string, { forDock }: { forDock: boolean }): Promise<Buffer> {
  const size = forDock ? MAC_DOCK_CONTENT_SIZE : BRAND_ICON_SIZE;
  const radius = forDock ? MAC_DOCK_CONTENT_RADIUS : BRAND_ICON_RADIUS;
  // In the dock this leaves (512 − 412) / 2 = 50 pixels on each side, otherwise none.
  const margin = (BRAND_ICON_SIZE - size) / 2;
  const canvas = createCanvas(BRAND_ICON_SIZE, BRAND_ICON_SIZE);
  const context = canvas.getContext('2d');
  context.beginPath();
  context.roundRect(margin, margin, size, size, radius);
  // Has to come before the drawing, as a clip affects only what is drawn after it.
  context.clip();
  const picture = await loadImage(file);
  const { width, height } = scaleTo(picture, size);
  context.drawImage(picture, (BRAND_ICON_SIZE - width) / 2, (BRAND_ICON_SIZE - height) / 2, width, height);
  return canvas.encode('png');
}

function scaleTo({ width, height }: Image, size: number): { width: number; height: number } {
  // The longer side decides, so nothing is cut off: 100 × 50 becomes 512 × 256, with transparent
  // bands above and below. Smaller pictures are enlarged.
  const scale = size / Math.max(width, height);
  return { width: width * scale, height: height * scale };
}
