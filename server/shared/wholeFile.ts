import { open, rm } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';

type Pieces = AsyncIterable<Uint8Array> | NodeJS.ReadableStream;

/** Writes what arrives into a file, and tells how many bytes that were. Nothing stays of what didn't arrive whole. */
export async function writeWhole(
  file: string,
  pieces: Pieces,
  { flags = 'w', mode, flush }: { flags?: string; mode?: number; flush?: boolean } = {},
): Promise<number> {
  // A stream that breaks off meanwhile fails the pipeline, and doesn't end the program.
  if ('on' in pieces) pieces.on('error', () => {});
  // Open before anything can break off, or the file would be made after it was removed.
  const handle = await open(file, flags, mode);
  try {
    const written = handle.createWriteStream({ flush });
    await pipeline(pieces, written);
    return written.bytesWritten;
  } catch (error) {
    await handle.close().catch(() => {});
    await rm(file, { force: true }).catch(() => {});
    throw error;
  }
}
