import { basename, isAbsolute } from 'node:path';
import { replaceByStream } from '../../server/storage/streamedFile.ts';
import { isAbort, LocalFileFault } from './faults.ts';
import type { Args } from './operations.ts';

const MAX_SAVED_BYTES = 1024 ** 3;

/** A file of the app, by its path there; other places are the user's own. */
export function readSavedPath({ path }: Args): string {
  if (typeof path !== 'string' || !path || isAbsolute(path) || path.startsWith('~')) {
    throw new LocalFileFault('savedPath');
  }
  return path;
}

/** What the dialog proposes. */
export function proposedName({ suggestedName, path }: Args): string {
  const clean = (name: unknown) =>
    basename(String(name ?? ''))
      .replace(/[\0-\x1f]/g, '')
      .slice(0, 200);
  return clean(suggestedName) || clean(path) || 'file';
}

interface Source {
  url: string;
  apiKey: string;
  signal: AbortSignal;
  download: typeof fetch;
}

/** Fetches a file of an app from the backend, which knows what the app may read, and puts it where the user wants it. */
export async function saveFrom(source: Source, target: string, stillWanted: () => void): Promise<void> {
  const { url, apiKey, signal, download } = source;
  const headers = apiKey ? { Authorization: `Bearer ${apiKey}` } : undefined;
  const response = await download(url, { headers, signal });
  if (!response.ok || !response.body) throw new LocalFileFault('sourceUnreadable');
  const pieces = response.body;
  async function* counted() {
    let bytes = 0;
    for await (const piece of pieces) {
      bytes += piece.length;
      if (bytes > MAX_SAVED_BYTES) throw new LocalFileFault('savedTooLarge');
      yield piece;
    }
    stillWanted();
  }
  try {
    await replaceByStream(target, counted());
  } catch (error) {
    if (error instanceof LocalFileFault) throw error;
    throw new LocalFileFault(isAbort(error) ? 'saveCancelled' : 'saveFailed', error);
  }
}
