import type { Directive } from 'vue';
import { authorization } from '../api/request.ts';

/** Pictures that were read here, by their address; they stay as long as they would in the browser's own cache. */
const pictures = new Map<string, Promise<string>>();

/**
 * Where an image finds a picture. Browsers send no API key for images, so the backend's own pictures are read here with
 * it.
 */
export function pictureAddress(source: string): string | Promise<string> {
  if (!source.startsWith('/api/') || !authorization().Authorization) return source;
  const known = pictures.get(source);
  if (known) return known;
  const reading = readPicture(source);
  pictures.set(source, reading);
  reading.catch(() => pictures.delete(source));
  return reading;
}

/** Shows a picture in an image, or its name where that fails. */
export async function showPicture(image: HTMLImageElement, source: string): Promise<void> {
  nameIfMissing(image);
  const address = pictureAddress(source);
  try {
    image.src = typeof address === 'string' ? address : await address;
  } catch (error) {
    console.error('[Pictures]', (error as Error).message);
    image.dispatchEvent(new Event('error'));
  }
}

/** An image without a source shows its name, quietly. */
function nameIfMissing(image: HTMLImageElement): void {
  image.addEventListener('error', () => image.removeAttribute('src'), { once: true });
}

async function readPicture(source: string): Promise<string> {
  const response = await fetch(source, { headers: authorization() });
  if (!response.ok) throw new Error(`${source} answered ${response.status}`);
  return URL.createObjectURL(await response.blob());
}

/** The address of a file on this computer; the backend shows those in its data directory. */
export const localFile = (path: string) => `/api/file-content?path=${encodeURIComponent(path)}`;

/** `<img v-picture="address">` */
export const vPicture: Directive<HTMLImageElement, string> = (image, { value, oldValue }) => {
  if (value !== oldValue) void showPicture(image, value);
};
