import { createHash, randomUUID } from 'node:crypto';
import { mkdir, open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { rename } from '../../../shared/rename.ts';

export interface SavedFile {
  size: number;
  /** Absent for no bytes. */
  checksum: string | null;
  isTooLarge: boolean;
}

/** What is being written lies here, below the folder of attachments; after a start it can go. */
export const UNFINISHED = '.unfinished';

/** Writes an attachment while it streams by; one that is too large is read to its end, and not kept. */
export async function saveAttachmentFile(
  content: Readable,
  attachmentsDir: string,
  storagePath: string,
  maxBytes: number,
): Promise<SavedFile> {
  const file = join(attachmentsDir, storagePath);
  const temporary = join(attachmentsDir, UNFINISHED, randomUUID());
  for (const path of [file, temporary]) await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const hash = createHash('sha256');
  let size = 0;
  let isTooLarge = false;
  const handle = await open(temporary, 'wx', 0o600);
  try {
    for await (const chunk of content as AsyncIterable<Buffer>) {
      size += chunk.length;
      hash.update(chunk);
      isTooLarge ||= size > maxBytes;
      if (!isTooLarge) await handle.writeFile(chunk);
    }
    await handle.close();
    if (!isTooLarge) await rename(temporary, file);
  } finally {
    await handle.close();
    await rm(temporary, { force: true });
  }
  return { size, checksum: size > 0 ? hash.digest('hex') : null, isTooLarge };
}
