/*
 * Makes small files of several kinds in memory, for tests that read documents. `scan` draws text
 * as a picture and `pdf` turns such pictures into pages, while `presentation` packs its slides
 * with `zip`.
 */
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { utils, write } from '@e965/xlsx';
import { type Canvas, createCanvas, GlobalFonts, PDFDocument, type SKRSContext2D } from '@napi-rs/canvas';
import { ZipFile } from 'yazl';

export function zip(files: Record<string, string>): Promise<Buffer> {
  const archive = new ZipFile();
  for (const [name, content] of Object.entries(files))
    archive.addBuffer(Buffer.from(content), name, { compressionLevel: 1 });
  // Without this the output stream would not finish, and `buffer` would wait for ever.
  archive.end();
  return buffer(archive.outputStream);
}

/** A white page with one line of text, as a scanner gives it. */
export function scan(text: string): Canvas {
  // The font comes from the installed `pdfjs-dist`, so the picture does not depend on the fonts of
  // the machine.
  const fonts = fileURLToPath(new URL('standard_fonts', import.meta.resolve('pdfjs-dist/package.json')));
  GlobalFonts.registerFromPath(join(fonts, 'LiberationSans-Regular.ttf'), 'Scan');
  const canvas = createCanvas(900, 200);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  // A new canvas is transparent, so the white has to be painted first.
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = 'black';
  context.font = '36px Scan';
  context.fillText(text, 40, 100);
  return canvas;
}

export function pdf(pages: Canvas[]): Buffer {
  const document = new PDFDocument();
  for (const page of pages) {
    // Half the size in points with all the pixels: 900 × 200 becomes a page of 450 × 100. The page
    // holds only a picture, with no text to extract.
    const context = document.beginPage(page.width / 2, page.height / 2) as unknown as SKRSContext2D;
    context.drawImage(page, 0, 0, page.width / 2, page.height / 2);
    document.endPage();
  }
  return document.close();
}

export function spreadsheet(sheets: Record<string, unknown[][]>): Buffer {
  const book = utils.book_new();
  for (const [name, rows] of Object.entries(sheets))
    utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name);
  return write(book, { type: 'buffer', bookType: 'xlsx' });
}

/** A presentation of which each slide has some pieces of text. */
export function presentation(slides: string[][]): Promise<Buffer> {
  // The text goes in as it is, so it has to be valid inside XML.
  const slide = (runs: string[]) => `<p:sld>${runs.map(run => `<a:t>${run}</a:t>`).join('<a:br/>')}</p:sld>`;
  return zip(
    Object.fromEntries(slides.map((runs, index) => [`ppt/slides/slide${index + 1}.xml`, slide(runs)])),
  );
}
