import { TESSDATA_DIR } from '../../../config.ts';
import { canEmbed, embeddings, type Picture } from '../../../runtime/embeddings/index.ts';
import { startHelperProgram } from '../../../shared/programs/helperProgram.ts';
import { HELPER_ENDED, runElsewhere } from '../../../shared/programs/remote.ts';
import { FileError } from './fileError.ts';
import type { ReadingProgram } from './program/main.ts';
import type { MediaType, ParsedFile, ParsedPicture, ReadFailure } from './records.ts';

export { FileError } from './fileError.ts';
export type * from './records.ts';

const MAX_HEAP_MB = 1024;
const MAX_MEMORY_BYTES = 2 * 1024 ** 3;
/** For a file to be opened, and for each of its pages. */
const SILENCE_MS = 5 * 60_000;

export interface FileReader {
  /** What a file says and how it looks; fails with a `FileError` that tells why it can't be read. */
  read: (file: string) => Promise<ParsedFile>;
  /** What is written in a file, without a look at its pages: those of a scan say nothing then. */
  readText: (file: string) => Promise<string>;
  end: () => Promise<void>;
  [Symbol.asyncDispose]: () => Promise<void>;
}

/**
 * Reads files one after another in a process of its own, which may take so much memory and time and no more: a small
 * file can unfold into more than there is. A file that ends the process costs nothing but itself.
 */
export function openFileReader({
  maxMemoryBytes = MAX_MEMORY_BYTES,
  trainedData = TESSDATA_DIR,
} = {}): FileReader {
  const program = runElsewhere<ReadingProgram>(() =>
    startHelperProgram('services/knowledge/reading/program/main.ts', [trainedData, String(maxMemoryBytes)], {
      maxHeapMb: MAX_HEAP_MB,
    }),
  );

  const inTime = async <T>(work: Promise<T>): Promise<T> => {
    let isLate = false;
    const limit = setTimeout(() => {
      isLate = true;
      void program.end();
    }, SILENCE_MS);
    try {
      return await work;
    } catch (error) {
      throw isLate ? new FileError('tooSlow', error) : explain(error as NodeJS.ErrnoException);
    } finally {
      clearTimeout(limit);
    }
  };
  const see = async (index: number, mediaType: MediaType): Promise<ParsedPicture[]> => {
    try {
      const { text, picture } = await inTime(program.functions.see(index));
      return [{ text, vector: await vectorOf(picture) }];
    } catch (error) {
      // A page that can't be drawn leaves the others as they are.
      if (error instanceof FileError || mediaType !== 'pdf') throw error;
      console.warn(`[LibraryEngine] PDF 第 ${index + 1} 页处理失败:`, (error as Error).message);
      return [];
    }
  };
  const open = async (file: string, written: boolean) => {
    const { text, partCount, ...content } = await inTime(program.functions.open(file, written));
    const texts = [text];
    while (texts.length < partCount) texts.push(await inTime(program.functions.textPart(texts.length)));
    return { texts, ...content };
  };
  const read = async (file: string): Promise<ParsedFile> => {
    const { texts, mediaType, pageCount } = await open(file, false);
    const pictures: ParsedPicture[] = [];
    for (let index = 0; index < pageCount; index++) pictures.push(...(await see(index, mediaType)));
    const seenTexts = pictures.map(picture => picture.text).filter(Boolean);
    return { texts: pageCount > 0 ? [seenTexts.join('\n\n')] : texts, mediaType, pictures };
  };
  const readText = async (file: string) => (await open(file, true)).texts.join('');
  return { read, readText, end: program.end, [Symbol.asyncDispose]: program.end };
}

const FAILURES: ReadFailure[] = ['damaged', 'encrypted', 'tooLarge', 'tooSlow', 'oldPresentation'];

/** Errors of the process arrive with their code alone. */
function explain(error: NodeJS.ErrnoException): Error {
  if (error.code === HELPER_ENDED) return new FileError('tooLarge', error);
  const failure = FAILURES.find(code => code === error.code);
  return failure ? new FileError(failure, error) : error;
}

/** What fails here is tried again like what had to wait for the models. */
async function vectorOf(picture: Picture): Promise<Float32Array | null> {
  if (!canEmbed()) return null;
  try {
    return await embeddings.embedImage(picture);
  } catch (error) {
    console.warn('[LibraryEngine] 图像嵌入失败:', (error as Error).message);
    return null;
  }
}
