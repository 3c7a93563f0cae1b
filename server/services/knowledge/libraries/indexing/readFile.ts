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
 * Reads files in their order, and each while its predecessor is still worked on. Answers what gives the file at a
 * position.
 */
export function readAhead(paths: string[], reader: FileReader): (index: number) => Promise<ReadFile> {
  let next: { index: number; reading: Promise<ReadFile> } | null = null;
  return async index => {
    const file = await (next?.index === index ? next.reading : readFile(paths[index]!, reader));
    const following = paths[index + 1];
    next = following === undefined ? null : { index: index + 1, reading: readFile(following, reader) };
    // Whoever asks for it hears of its failure.
    next?.reading.catch(() => {});
    return file;
  };
}
