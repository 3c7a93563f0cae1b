import { fileURLToPath } from 'node:url';
import type { Canvas } from '@napi-rs/canvas';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { FileError } from '../fileError.ts';
import { whiteCanvas } from './picture.ts';

/** About 144 dots an inch: enough for small Chinese characters. */
const SCALE = 2;
/** Of a rendered page: a poster isn't drawn larger. */
const MAX_PIXELS = 30e6;

export async function openPdf(bytes: Buffer): Promise<PDFDocumentProxy> {
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  const root = fileURLToPath(new URL('.', import.meta.resolve('pdfjs-dist/package.json')));
  try {
    return await getDocument({
      data: new Uint8Array(bytes),
      // Without these, Chinese text whose fonts aren't in the file stays blank.
      cMapUrl: `${root}cmaps/`,
      cMapPacked: true,
      standardFontDataUrl: `${root}standard_fonts/`,
      wasmUrl: `${root}wasm/`,
      verbosity: VerbosityLevel.ERRORS,
    }).promise;
  } catch (error) {
    throw new FileError((error as Error).name === 'PasswordException' ? 'encrypted' : 'damaged', error);
  }
}

/** The text of all pages as it is written in the file; a scan has none. The document is closed then. */
export async function readWrittenText(document: PDFDocumentProxy): Promise<string> {
  try {
    const pages: string[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      const pieces = items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''));
      pages.push(pieces.join('').trim());
      page.cleanup();
    }
    return pages.filter(Boolean).join('\n\n');
  } finally {
    await document.loadingTask.destroy();
  }
}

/** `index` counts from 0. */
export async function renderPage(document: PDFDocumentProxy, index: number): Promise<Canvas> {
  const page = await document.getPage(index + 1);
  try {
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: Math.min(SCALE, Math.sqrt(MAX_PIXELS / (width * height))) });
    const canvas = whiteCanvas(viewport.width, viewport.height);
    await page.render({ canvas: null, canvasContext: canvas.getContext('2d') as never, viewport }).promise;
    return canvas;
  } finally {
    page.cleanup();
  }
}
