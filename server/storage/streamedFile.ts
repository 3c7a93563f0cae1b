import { mkdir, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { refuseStrangeName } from '../shared/refuseStrangeName.ts';
import { rename } from '../shared/rename.ts';
import { writeWhole } from '../shared/wholeFile.ts';
import { temporaryFor } from './jsonFile.ts';

/**
 * Replaces a file by what arrives, as soon as all of it has; until then, and if it breaks off, the old one stays. Makes the
 * folder if need be.
 */
export async function replaceByStream(file: string, pieces: AsyncIterable<Uint8Array>): Promise<void> {
  refuseStrangeName(file);
  await mkdir(dirname(file), { recursive: true });
  const temporary = temporaryFor(file);
  const before = await stat(file).catch(() => null);
  await writeWhole(temporary, pieces, { flags: 'wx', mode: before?.mode, flush: true });
  try {
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}
