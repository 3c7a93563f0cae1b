import { open, rm } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';

type Pieces = AsyncIterable<Uint8Array> | NodeJS.ReadableStream;

/** Writes what arrives into a file. Nothing stays of what didn't arrive whole. */
export async function writeWhole(
  file: string,
  pieces: Pieces,
  { flags = 'w', mode, flush }: { flags?: string; mode?: number; flush?: boolean } = {},
): Promise<void> {
  // Open before anything can break off, or the file would be made after it was removed.
  const handle = await open(file, flags, mode);
  try {
    await pipeline(pieces, handle.createWriteStream({ flush }));
  } catch (error) {
    await handle.close().catch(() => {});
    await rm(file, { force: true }).catch(() => {});
    throw error;
  }
}
