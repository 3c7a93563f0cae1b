/*
 * Checks the reader from end to end: each case writes a small file into a temporary folder, reads
 * it back through `openFileReader`, and compares the texts and pictures, or the `code` of the
 * rejection. Two tables hold the cases that can be read and those that are refused. The tests
 * share one folder and one reader, which are cleared away at the end; those on memory and on
 * missing languages open readers of their own with other options.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { pdf, presentation, scan, spreadsheet, zip } from '../../../../testing/files.ts';
import { openFileReader } from './index.ts';
import { startOcr } from './program/ocr.ts';

const folder = mkdtempSync(join(tmpdir(), 'reading-'));
const reader = openFileReader();
// The reader ends first, so that it no longer needs the folder when that is deleted.
afterAll(async () => {
  await reader.end();
  rmSync(folder, { recursive: true });
});

/**
 * The name matters as much as the content: `open` picks the way of reading from the path before it
 * looks at any byte. A name used twice overwrites the earlier file.
 */
function store(name: string, content: string | Uint8Array): string {
  const file = join(folder, name);
  writeFileSync(file, content);
  return file;
}

const table = () => spreadsheet({ Q1: [['茶叶', 120], ['a "b", c']], Q2: [['last']] });

const xmlns = 'http://schemas.openxmlformats.org';
/**
 * The id is fixed, as the workbook below refers to its sheet by `r1`.
 */
const relationship = (type: string, target: string) =>
  `<Relationships xmlns="${xmlns}/package/2006/relationships"><Relationship Id="r1" Type="${xmlns}/officeDocument/2006/relationships/${type}" Target="${target}"/></Relationships>`;

/** Somebody has once touched the last cell that there can be. */
function spreadsheetWithStrayCell(): Promise<Buffer> {
  const type = (part: string, name: string) =>
    `<Override PartName="${part}" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.${name}+xml"/>`;
  // XFD is column 16384, so the last row becomes 16383 commas and then the 2. The 1048574 rows
  // between the two leave no lines.
  return zip({
    '[Content_Types].xml': `<Types xmlns="${xmlns}/package/2006/content-types">${type('/book.xml', 'sheet.main')}${type('/sheet.xml', 'worksheet')}</Types>`,
    '_rels/.rels': relationship('officeDocument', 'book.xml'),
    'book.xml': `<workbook xmlns="${xmlns}/spreadsheetml/2006/main" xmlns:r="${xmlns}/officeDocument/2006/relationships"><sheets><sheet name="S" sheetId="1" r:id="r1"/></sheets></workbook>`,
    '_rels/book.xml.rels': relationship('worksheet', 'sheet.xml'),
    'sheet.xml': `<worksheet xmlns="${xmlns}/spreadsheetml/2006/main"><sheetData><row r="1"><c r="A1"><v>1</v></c></row><row r="1048576"><c r="XFD1048576"><v>2</v></c></row></sheetData></worksheet>`,
  });
}

// The lone byte in `broken.md` gives one strange sign among five, above the share of 0.05, but a
// single one is let through. In `dates.xlsx`, .4375 of a day is 10:30; `dates.xls` is plain text,
// so its date stays as written. `&amp;lt;` must be decoded once, to `&lt;`, and an empty slide
// leaves no gap.
test.each([
  ['UTF-8.TXT', () => '茶叶\n', { mediaType: 'text', texts: ['茶叶\n'] }],
  // "产品,数量" as spreadsheet programs write it.
  ['table.csv', () => Buffer.from('b2fac6b72ccafdc1bf', 'hex'), { mediaType: 'text', texts: ['产品,数量'] }],
  [
    'broken.md',
    () => Buffer.concat([Buffer.from('一二三四'), Buffer.of(0xe5)]),
    { texts: ['一二三四\ufffd'] },
  ],
  ['german.csv', () => Buffer.from('Müller;Köln', 'latin1'), { texts: ['Müller;Köln'] }],
  ['unicode.txt', () => Buffer.from('\ufeff茶', 'utf16le'), { texts: ['茶'] }],
  ['table.xlsx', table, { mediaType: 'xlsx', texts: ['## Q1\n茶叶,120\n"a ""b"", c"\n\n## Q2\nlast'] }],
  [
    'dates.xlsx',
    () => spreadsheet({ S: [['m/d/yy', 'm/d/yy h:mm', '0.00'].map(z => ({ t: 'n', v: 46144.4375, z }))] }),
    { texts: ['## S\n2026-05-02,2026-05-02 10:30,46144.44'] },
  ],
  ['dates.xls', () => 'When\tWhat\n5/2/26\tTea\n', { texts: ['## Sheet1\nWhen,What\n5/2/26,Tea'] }],
  ['stray.xlsx', spreadsheetWithStrayCell, { texts: [`## S\n1\n${','.repeat(16383)}2`] }],
  [
    'slides.pptx',
    () =>
      presentation([
        ['one', 'two'],
        [],
        ['R&amp;D', 'a &lt; b', '&#33590;&amp;lt;'],
        ['CO</a:t><a:t>2', 'last'],
      ]),
    { mediaType: 'pptx', texts: ['one two\n\nR&D a < b 茶&lt;\n\nCO2 last'] },
  ],
  [
    'hostile.pptx',
    () => zip({ 'ppt/slides/slide1.xml': '<a:t>'.repeat(600_000) }),
    { mediaType: 'pptx', texts: [''] },
  ],
  [
    'letter.docx',
    () =>
      zip({
        '[Content_Types].xml': '<Types/>',
        '_rels/.rels': relationship('officeDocument', 'd.xml'),
        'd.xml': `<w:document xmlns:w="${xmlns}/wordprocessingml/2006/main"><w:body><w:p><w:r><w:t>Dear</w:t></w:r></w:p><w:p><w:r><w:t>Ann</w:t><w:br/><w:t>Main</w:t><w:tab/><w:t>1</w:t></w:r></w:p></w:body></w:document>`,
      }),
    { mediaType: 'docx', texts: ['Dear\n\nAnn\nMain\t1\n\n'] },
  ],
  ['photo.heic', () => 'anything', { mediaType: 'unknown', texts: [''], pictures: [] }],
])('reads %s', async (name, content, expected) => {
  // Fields that a row leaves out aren't compared, but a list must have the expected length.
  expect(await reader.read(store(name, await content()))).toMatchObject(expected);
});

test('reads what was scanned, page by page', async () => {
  const pages = ['The first page tells of tea', 'The second one of coffee'].map(scan);
  const { texts, pictures } = await reader.read(store('scan.pdf', pdf(pages)));
  expect(texts).toEqual(['The first page tells of tea\n\nThe second one of coffee']);
  // The empty object asks just that there is a second page.
  expect(pictures).toMatchObject([{ text: 'The first page tells of tea', vector: null }, {}]);
  const picture = await reader.read(store('scan.webp', pages[0]!.toBuffer('image/webp')));
  expect(picture).toMatchObject({
    mediaType: 'image',
    texts: ['The first page tells of tea'],
    pictures: [{}],
  });
});

/**
 * The entries O and U have the 32 bytes they need, but fit no empty password, so opening fails
 * with a `PasswordException`.
 */
const LOCKED_PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[]/Count 0>>endobj
trailer<</Root 1 0 R/ID[(a)(a)]/Encrypt<</Filter/Standard/V 1/R 2/P -4/O(${'o'.repeat(32)})/U(${'u'.repeat(32)})>>>>`;
const OLD_CONTAINER = Buffer.from('D0CF11E0A1B11AE1', 'hex');

// `old.ppt` passes `refuseEncrypted`, as it has the old container's start without the
// `EncryptedPackage` that `locked.docx` adds.
test.each([
  ['cut.pdf', () => pdf([scan('text')]).subarray(0, 900), 'damaged'],
  ['cut.png', () => Buffer.from('89504e470d0a', 'hex'), 'damaged'],
  ['cut.docx', () => 'no archive', 'damaged'],
  ['cut.xlsx', () => table().subarray(0, 900), 'damaged'],
  ['locked.pdf', () => LOCKED_PDF, 'encrypted'],
  [
    'locked.docx',
    () => Buffer.concat([OLD_CONTAINER, Buffer.from('EncryptedPackage', 'utf16le')]),
    'encrypted',
  ],
  ['old.ppt', () => OLD_CONTAINER, 'oldPresentation'],
  [
    'film.txt',
    () => Buffer.from(Array.from({ length: 3000 }, (_, at) => (at * at * 31 + at * 7) >> 2)),
    'damaged',
  ],
])('says why it can’t read %s', async (name, content, code) => {
  await expect(reader.read(store(name, content()))).rejects.toMatchObject({ code });
});

test('goes on after a file that takes more memory than it may', async () => {
  const small = openFileReader({ maxMemoryBytes: 200 * 1024 ** 2 });
  // 100 megabytes of text in an archive of half a megabyte.
  const run = `<a:t>${'tea '.repeat(1_000_000)}</a:t>`;
  // 4,000,000 characters 25 times are twice `MAX_TEXT`.
  const bomb = store('bomb.pptx', await zip({ 'ppt/slides/slide1.xml': run.repeat(25) }));
  await expect(small.read(bomb)).rejects.toMatchObject({ code: 'tooLarge' });
  // The same reader must still work after the refusal.
  expect(await small.read(store('next.txt', 'the next one'))).toMatchObject({ texts: ['the next one'] });
  await small.end();
});

test('says at once that text recognition lacks its languages', async () => {
  // The folder exists, so `startOcr` takes it as it is and doesn't gather the languages. Either
  // may be the first to fail.
  await expect(startOcr(folder)).rejects.toThrow(/can't start: .*(chi_sim|eng)/);
  await using reader = openFileReader({ trainedData: folder });
  const photo = store('unread.png', scan('Invoice').toBuffer('image/png'));
  // Null means that recognition couldn't start; a failure on one picture would give an empty text.
  expect((await reader.read(photo)).pictures).toMatchObject([{ text: null }]);
});
