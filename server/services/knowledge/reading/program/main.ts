import { readFile } from 'node:fs/promises';
import { constants, setPriority } from 'node:os';
import type { Canvas } from '@napi-rs/canvas';
import { answerCalls } from '../../../../shared/programs/remote.ts';
import { fileKind } from '../../../../shared/rules/files/fileKind.ts';
import { textParts } from '../../textParts.ts';
import { FileError } from '../fileError.ts';
import type { FileContent, MediaType, SeenPicture } from '../records.ts';
import { limitMemory } from './memoryLimit.ts';
import { startOcr } from './ocr.ts';
import { readDocument, readPresentation, readSpreadsheet } from './office.ts';
import { openPdf, readWrittenText, renderPage } from './pdf.ts';
import { openPicture, toPicture } from './picture.ts';
import { readText } from './text.ts';

const [trainedData = '', maxMemory] = process.argv.slice(2);

/** A longer text would fill the index by itself. */
const MAX_TEXT = 50_000_000;

/** The parts of the text of the file that was opened last, and what draws its pages. */
let texts: string[] = [];
let pages: Pages | null = null;
let ocr: ReturnType<typeof startOcr> | null = null;

interface Pages {
  draw: (index: number) => Promise<Canvas>;
  close?: () => Promise<void>;
}

const operations = {
  /**
   * Its text and its pages are then asked for bit by bit. Of a PDF, `written` asks for the text that is in it, and not for
   * what can be seen on its pages.
   */
  async open(file: string, written = false): Promise<FileContent> {
    texts = [];
    await pages?.close?.();
    pages = null;
    const kind = fileKind(file);
    if (kind === 'unsupported') return says('', 'unknown');
    const bytes = await readFile(file).catch(error => {
      throw error.code === 'ERR_FS_FILE_TOO_LARGE' ? new FileError('tooLarge', error) : error;
    });
    switch (kind) {
      case 'text':
        // No character takes more than four bytes.
        if (bytes.length > 4 * MAX_TEXT) throw new FileError('tooLarge');
        return says(readText(bytes), 'text');
      case 'docx':
        return says(await sound(readDocument(bytes)), 'docx');
      case 'spreadsheet':
        return says(await sound(readSpreadsheet(bytes)), 'xlsx');
      case 'presentation':
        return says(await sound(readPresentation(bytes)), 'pptx');
      case 'image': {
        const canvas = await openPicture(bytes);
        pages = { draw: async () => canvas };
        return { ...says('', 'image'), pageCount: 1 };
      }
      case 'pdf': {
        const document = await openPdf(bytes);
        if (written) return says(await readWrittenText(document), 'pdf');
        await recognition();
        pages = {
          draw: index => renderPage(document, index),
          close: () => document.loadingTask.destroy(),
        };
        return { ...says('', 'pdf'), pageCount: document.numPages };
      }
    }
  },

  /** `index` counts from 0. */
  textPart: (index: number) => texts[index]!,

  async see(index: number): Promise<SeenPicture> {
    if (!pages) throw new Error('No file with pages is open');
    const canvas = await pages.draw(index);
    return { text: await recognise(canvas), picture: toPicture(canvas) };
  },
};

export type ReadingProgram = typeof operations;

function says(content: string, mediaType: MediaType): FileContent {
  if (content.length > MAX_TEXT) throw new FileError('tooLarge');
  texts = [...textParts(content)];
  return { mediaType, text: texts[0]!, partCount: texts.length, pageCount: 0 };
}

/** What can't start leaves a thread behind, so it is tried once. */
function recognition() {
  ocr ??= startOcr(trainedData);
  return ocr;
}

/** A picture without readable text is still a picture. */
async function recognise(canvas: Canvas): Promise<string | null> {
  const worker = await recognition().catch(() => null);
  try {
    if (!worker) return null;
    const { data } = await worker.recognize(canvas.toBuffer('image/png'));
    // The blanks between the columns of a table say nothing.
    return data.text.trim().replace(/ {2,}/g, ' ');
  } catch (error) {
    console.warn('[LibraryEngine] OCR 失败:', error);
    return '';
  }
}

/** The libraries have many words for a damaged file. */
async function sound(reading: Promise<string>): Promise<string> {
  try {
    return await reading;
  } catch (error) {
    if (error instanceof FileError) throw error;
    // Its text is longer than any text can be.
    if (error instanceof RangeError) throw new FileError('tooLarge', error);
    const isEncrypted = /password|encrypt/i.test((error as Error).message);
    throw new FileError(isEncrypted ? 'encrypted' : 'damaged', error);
  }
}

// The user's own work comes first.
setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
limitMemory(Number(maxMemory));
answerCalls(operations);
