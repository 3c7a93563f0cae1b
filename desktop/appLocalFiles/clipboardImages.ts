/*
 * Reads and writes pictures as Electron's clipboard items. Reading takes the first item that holds
 * a picture, as PNG if it offers that, else in its first image type, and gives null when there is
 * none; writing offers PNG alone.
 */
import { ClipboardItem, clipboard, type NativeImage, nativeImage } from 'electron';

/** The pictures on the system's clipboard. */
export const clipboardImages = {
  async read(): Promise<NativeImage | null> {
    for (const item of await clipboard.read()) {
      const type = item.types.includes('image/png')
        ? 'image/png'
        : item.types.find(name => name.startsWith('image/'));
      if (type) return this.decode(Buffer.from(await ((await item.getType(type)) as Blob).arrayBuffer()));
    }
    return null;
  },
  write: (png: Buffer): Promise<void> =>
    clipboard.write([
      new ClipboardItem({ 'image/png': new Blob([new Uint8Array(png)], { type: 'image/png' }) }),
    ]),
  decode: (bytes: Buffer): NativeImage => nativeImage.createFromBuffer(bytes),
};
