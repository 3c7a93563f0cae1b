import { readFile } from 'node:fs/promises';
import { constants, setPriority } from 'node:os';
import type { Canvas } from '@napi-rs/canvas';
import { answerCalls } from '../../../../shared/remote.ts';
import { FileError } from '../fileError.ts';
import { fileKind } from '../fileKind.ts';
import type { FileContent, SeenPicture } from '../records.ts';
import { limitMemory } from './memoryLimit.ts';
import { startOcr } from './ocr.ts';
import { readDocument, readPresentation, readSpreadsheet } from './office.ts';
import { openPdf, renderPage } from './pdf.ts';
import { openPicture, toPicture } from './picture.ts';
import { decodeText } from './text.ts';

const [trainedData = '', maxMemory] = process.argv.slice(2);

/** The file whose pages are asked for. */
let pages: (index: number) => Promise<Canvas> = () => Promise.reject(new Error('No file is open'));
let ocr: ReturnType<typeof startOcr> | null = null;

const operations = {
  /** What a file says; its pages are seen one by one. */
  async open(file: string): Promise<FileContent> {
    const kind = fileKind(file);
    if (kind === 'unsupported') return { text: '', mediaType: 'unknown', pageCount: 0 };
    const bytes = await readFile(file).catch(error => {
      throw error.code === 'ERR_FS_FILE_TOO_LARGE' ? new FileError('tooLarge', error) : error;
    });
    switch (kind) {
      case 'text':
        return { text: decodeText(bytes), mediaType: 'text', pageCount: 0 };
      case 'docx':
        return { text: await sound(readDocument(bytes)), mediaType: 'docx', pageCount: 0 };
      case 'spreadsheet':
        return { text: await sound(readSpreadsheet(bytes)), mediaType: 'xlsx', pageCount: 0 };
      case 'presentation':
        return { text: await sound(readPresentation(bytes)), mediaType: 'pptx', pageCount: 0 };
      case 'image': {
        const canvas = await openPicture(bytes);
        pages = async () => canvas;
        return { text: '', mediaType: 'image', pageCount: 1 };
      }
      case 'pdf': {
        const document = await openPdf(bytes);
        await recognition();
        pages = index => renderPage(document, index);
        return { text: '', mediaType: 'pdf', pageCount: document.numPages };
      }
    }
  },

  /** `index` counts from 0. */
  async see(index: number): Promise<SeenPicture> {
    const canvas = await pages(index);
    return { text: await recognise(canvas), picture: toPicture(canvas) };
  },
};

export type ReadingProgram = typeof operations;

function recognition() {
  ocr ??= startOcr(trainedData).catch(error => {
    ocr = null;
    throw error;
  });
  return ocr;
}

/** A picture without readable text is still a picture. */
async function recognise(canvas: Canvas): Promise<string> {
  try {
    const { data } = await (await recognition()).recognize(canvas.toBuffer('image/png'));
    return data.text.trim();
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
    const isEncrypted = /password|encrypt/i.test((error as Error).message);
    throw new FileError(isEncrypted ? 'encrypted' : 'damaged', error);
  }
}

// The user's own work comes first.
setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
limitMemory(Number(maxMemory));
answerCalls(operations);
