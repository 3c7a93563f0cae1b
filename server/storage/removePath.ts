import { rm } from 'node:fs/promises';

/** Removes a file or folder. What isn't there is no fault, also where a plain file has the name of one of its folders. */
export async function removePath(path: string): Promise<void> {
  try {
    await rm(path, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOTDIR') throw error;
  }
}
