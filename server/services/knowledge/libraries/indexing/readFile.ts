import type { FileStamp } from '../../../../shared/records/libraries.ts';
import type { FileReader, ParsedFile } from '../../reading/index.ts';
import { stampOf } from './fileStamp.ts';

export interface ReadFile {
  content: ParsedFile;
  /** The state in which it was read, */
  stamp: FileStamp;
  /** and when that began, in ISO 8601. */
  readAt: string;
}

export async function readFile(path: string, reader: FileReader): Promise<ReadFile> {
  const stamp = await stampOf(path);
  const readAt = new Date().toISOString();
  return { content: await reader.read(path), stamp, readAt };
}

/**
 * Reads files in their order, and each while its predecessor is still worked on. Answers what gives the next one at each
 * call.
 */
export function readAhead(paths: string[], reader: FileReader): () => Promise<ReadFile> {
  const left = paths.values();
  const readNext = () => {
    const { value: path, done } = left.next();
    if (done) return null;
    const reading = readFile(path, reader);
    // Whoever asks for it hears of its failure.
    reading.catch(() => {});
    return reading;
  };
  let next: Promise<ReadFile> | null = null;
  return async () => {
    const reading = next ?? readNext();
    next = null;
    if (!reading) throw new Error('All files were read');
    const file = await reading;
    next = readNext();
    return file;
  };
}
