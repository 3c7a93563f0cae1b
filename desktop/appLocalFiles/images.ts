import type { NativeImage } from 'electron';
import { LocalFileFault } from './faults.ts';
import type { Args } from './operations.ts';

const MAX_BYTES = 20 * 1024 ** 2;
const MAX_EDGE = 8192;
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/** The picture as PNG, unless it is too large to be passed on; null when there is none. */
export function describeImage(image: NativeImage | null) {
  if (!image || image.isEmpty()) return null;
  const { width, height } = image.getSize();
  if (Math.min(width, height) === 0 || Math.max(width, height) > MAX_EDGE)
    throw new LocalFileFault('imageEdges');
  const data = image.toPNG();
  if (data.length === 0 || data.length > MAX_BYTES) throw new LocalFileFault('pngTooLarge');
  return { data, width, height, type: 'image/png' };
}

/** The bytes of a picture that an app wants to copy. */
export function readPng({ data }: Args): Buffer {
  if (!(data instanceof ArrayBuffer) && !ArrayBuffer.isView(data)) throw new LocalFileFault('imageBytes');
  const bytes = ArrayBuffer.isView(data)
    ? Buffer.from(data.buffer, data.byteOffset, data.byteLength)
    : Buffer.from(data);
  if (bytes.length > MAX_BYTES) throw new LocalFileFault('imageTooLarge');
  if (!bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) throw new LocalFileFault('notPng');
  return bytes;
}
