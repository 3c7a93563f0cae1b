import { text } from 'node:stream/consumers';
import type { CellObject } from '@e965/xlsx';
import { fromBufferPromise } from 'yauzl';
import { decodeEntities } from '../../../../shared/decodeEntities.ts';
import { FileError } from '../fileError.ts';

const SLIDE = /ppt\/slides\/slide\d+\.xml$/;
/** A piece of text, or where a line ends. The pieces of a line differ in their format, also within a word. */
const TEXT_RUN = /<a:t>([^<]*)<\/a:t>|<a:br\b|<\/a:p>/g;
/** What office programs wrote before they wrote ZIP archives, and what they still put around encrypted files. */
const OLD_CONTAINER = Buffer.from('D0CF11E0A1B11AE1', 'hex');
const ENCRYPTED_PART = Buffer.from('EncryptedPackage', 'utf16le');
const ZIP_START = Buffer.from('PK');
/** A date that spreadsheet programs show as the reader's country writes it. Here nobody could tell May 2 from February 5. */
const LOCAL_DATE = /^\d{1,2}\/\d{1,2}\/\d\d( \d{1,2}:\d\d)?$/;

export async function readDocument(bytes: Buffer): Promise<string> {
  refuseEncrypted(bytes);
  const { default: mammoth } = await import('mammoth');
  let words = '';
  // Its own way to the plain text joins the lines of an address.
  const transformDocument = (document: DocumentPart) => {
    words = wordsOf(document);
    return { ...document, children: [] };
  };
  await mammoth.convertToHtml({ buffer: bytes }, { transformDocument });
  return words;
}

interface DocumentPart {
  type: string;
  value?: string;
  children?: DocumentPart[];
}

function wordsOf({ type, value = '', children = [] }: DocumentPart): string {
  if (type === 'text') return value;
  if (type === 'tab') return '\t';
  if (type === 'break') return '\n';
  return children.map(wordsOf).join('') + (type === 'paragraph' ? '\n\n' : '');
}

/** Each sheet below its name, as comma-separated lines. */
export async function readSpreadsheet(bytes: Buffer): Promise<string> {
  refuseEncrypted(bytes);
  const { read, set_cptable, SSF, utils } = await import('@e965/xlsx');
  // Old Chinese files are written in code pages.
  set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'));
  const book = read(bytes, { dense: true, cellFormula: false, cellHTML: false });
  const date1904 = book.Workbook?.WBProps?.date1904;
  // Tables under these names may also be plain text, whose dates are as somebody has written them.
  const isBook = isOldContainer(bytes) || bytes.subarray(0, 2).equals(ZIP_START);
  const cellText = (cell?: CellObject) => {
    if (!cell) return '';
    const shown = utils.format_cell(cell);
    const date = isBook && cell.t === 'n' && LOCAL_DATE.exec(shown);
    const format = date && (date[1] ? 'yyyy-mm-dd hh:mm' : 'yyyy-mm-dd');
    return asField(format ? SSF.format(format, cell.v, { date1904 }) : shown);
  };
  return book.SheetNames.map(name => {
    // Only the rows that there are: a stray cell at the very end doesn't make a million of them.
    const rows = Object.values(book.Sheets[name]?.['!data'] ?? []);
    return [`## ${name}`, ...rows.map(row => Array.from(row, cellText).join(','))].join('\n');
  }).join('\n\n');
}

const asField = (text: string) => (/[",\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);

/** The text of each slide as one line. */
export async function readPresentation(bytes: Buffer): Promise<string> {
  refuseEncrypted(bytes);
  if (isOldContainer(bytes)) throw new FileError('oldPresentation');
  const slides: string[] = [];
  for await (const xml of filesIn(bytes, SLIDE)) {
    const pieces = Array.from(xml.matchAll(TEXT_RUN), ([, run]) =>
      run === undefined ? '\n' : decodeEntities(run),
    );
    const lines = pieces.join('').split('\n').filter(Boolean);
    if (lines.length > 0) slides.push(lines.join(' '));
  }
  return slides.join('\n\n');
}

const isOldContainer = (bytes: Buffer) => bytes.subarray(0, 8).equals(OLD_CONTAINER);

function refuseEncrypted(bytes: Buffer): void {
  if (isOldContainer(bytes) && bytes.includes(ENCRYPTED_PART)) throw new FileError('encrypted');
}

/** The texts of the matching files of a ZIP archive, in its own order. */
async function* filesIn(bytes: Buffer, name: RegExp): AsyncGenerator<string> {
  const archive = await fromBufferPromise(bytes, { lazyEntries: true });
  for await (const entry of archive.eachEntry()) {
    if (name.test(entry.fileName)) yield text(await archive.openReadStreamPromise(entry));
  }
}
