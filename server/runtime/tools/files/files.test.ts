/*
 * Runs the file tools through `call`, as an agent would, on real files in a temporary folder and
 * in DATA_DIR, and checks both the answer and what is on the disk afterwards. The tests share that
 * folder, which is made once before them and removed after them, so files of earlier tests are
 * still there. Agents with other rights come from further calls of `agentTools`. Many expectations
 * quote the answers word for word, because the model has nothing else to go on.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { PDFDocument } from '@napi-rs/canvas';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { pdf, presentation, scan, spreadsheet, zip } from '../../../../testing/files.ts';
import { unixTest } from '../../../../testing/unixTest.ts';
import { DATA_DIR } from '../../../config.ts';
import { addListener } from '../../../events/sse.ts';
import { initDb } from '../../../models/db.ts';
import { parseAgentMd, writeAgentMd } from '../../../storage/personas/index.ts';
import { resolveAllowed, resolveExisting } from '../paths.ts';

const { call } = agentTools();
let folder: string;
beforeAll(() => {
  initDb();
  folder = mkdtempSync(join(tmpdir(), 'vantrel-files-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Makes no folders: one that is named in `name` must exist already. A file of the same name is
 * overwritten, which tests that run with many cases rely on.
 */
function write(name: string, content: string | Buffer): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

// The second value is either the absolute path that must come out or the reason of the refusal.
// Some cases only look like refused ones: "/etcetera" starts with the letters of "/etc", and
// "mailing" with those of "mail", but they are folders of their own. Backslashes separate folders
// too, so ".." between them is found.
test.each([
  ['~/a', join(homedir(), 'a')],
  ['~notes', join(homedir(), 'notes')],
  ['a/b', join(process.cwd(), 'a/b')],
  ['a\\b', join(process.cwd(), 'a/b')],
  ['/etcetera/x', '/etcetera/x'],
  ['/var/lib/x', '/var/lib/x'],
  ['/etc', 'system path'],
  ['/var//log/x', 'system path'],
  ['a/../b', 'path traversal'],
  ['~/../x', 'path traversal'],
  ['/home/u\\..\\x', 'path traversal'],
  [join(DATA_DIR, 'mail', 'mail.db'), 'mail'],
  [join(DATA_DIR, 'mailing'), join(DATA_DIR, 'mailing')],
])('the path %s leads to %s', (path, expected) => {
  // `resolve` adds the drive on Windows, where "/etcetera/x" alone is not the full path.
  if (isAbsolute(expected)) expect(resolveAllowed(path)).toBe(resolve(expected));
  else expect(() => resolveAllowed(path)).toThrow(`Access denied: ${expected}`);
});

const windowsTest = test.runIf(process.platform === 'win32');

windowsTest('a network share that is not there is asked for once', async () => {
  const file_path = String.raw`\\no-such-server\部门\报告.txt`;
  // This is no raw string, so four backslashes stand for two: the brackets name the share that is
  // missing, not just the file.
  const lost = `${file_path} (\\\\no-such-server\\部门\\ can't be reached)`;
  expect(await call('read_file', { file_path })).toBe(`Error: File not found: ${lost}`);
  expect(await call('write_file', { file_path, content: 'a' })).toBe(`Error: File not found: ${lost}`);
  expect(await call('list_directory', { path: file_path })).toBe(`Error: Directory not found: ${lost}`);
  // The long form has a "?" in it and must still come back unchanged.
  const longForm = String.raw`\\?\UNC\server\share\a.txt`;
  expect(resolveAllowed(longForm)).toBe(longForm);
});

windowsTest(
  'who writes a file hears that another program has it open, but not of one that is protected',
  async () => {
    const file_path = write('table.csv', 'a,b');
    // Keeps the file open while the tool tries to write it, and is closed before the next steps,
    // which need a free file.
    const holder = openSync(file_path, 'r+');
    const open = `another program has ${file_path} open. Ask the user to close it there, then write again.`;
    expect(await call('write_file', { file_path, content: 'c' })).toBe(`Error writing file: ${open}`);
    closeSync(holder);
    expect(readFileSync(file_path, 'utf8')).toBe('a,b');
    // On Windows this sets the read-only mark. The write then fails with EPERM, and advice to
    // close another program would be misleading.
    chmodSync(file_path, 0o444);
    expect(await call('write_file', { file_path, content: 'c' })).toMatch(/^Error writing file: EPERM/);
    chmodSync(file_path, 0o666);
    expect(await call('write_file', { file_path, content: 'c' })).toMatch(/^Successfully/);
  },
);

test('a name is found however its accents are stored', async () => {
  // In NFD "ü" is a "u" followed by a combining mark, as some systems and archives store it. The
  // path asked for below has the single letter, so the two names look alike but differ as strings.
  const stored = join('Bücher'.normalize('NFD'), 'Übersicht.md'.normalize('NFD'));
  mkdirSync(join(folder, dirname(stored)));
  write(stored, 'The list');
  const file_path = join(folder, 'Bücher', 'Übersicht.md');
  expect(await call('read_file', { file_path })).toContain('The list');
  await call('write_file', { file_path, content: 'new' });
  expect(readFileSync(join(folder, stored), 'utf8')).toBe('new');
  // Two entries would mean that the write had made a second file of the same look beside the
  // stored one.
  expect(readdirSync(dirname(join(folder, stored)))).toHaveLength(1);
  rmSync(join(folder, dirname(stored)), { recursive: true });
});

windowsTest('no text goes where nobody finds it', async () => {
  // On NTFS a colon within a name leads to a hidden stream: the text would end up in "30.md" of a
  // file "Meeting 10", which a folder view shows as empty.
  const file_path = join(folder, 'Meeting 10:30.md');
  for (const tool of ['write_file', 'append_file']) {
    expect(await call(tool, { file_path, content: 'Notes' })).toMatch(
      /^Error: No file .* called "Meeting 10:30.md"/,
    );
  }
  expect(await call('write_skill', { skill_name: 'tea: green', content: 'a' })).toMatch(
    /called "tea: green.md"/,
  );
});

/**
 * There is no line break at the end, so numbered(3) is "1\n2\n3" and has exactly three lines.
 */
const numbered = (count: number, text = '') =>
  Array.from({ length: count }, (_, index) => `${index + 1}${text}`).join('\n');

test.each([
  { content: '', answer: '[lines 1-1 of 1; end of file]\n' },
  { content: 'a\nb\r\nc\n', answer: '[lines 1-4 of 4; end of file]\na\nb\r\nc\n' },
  { content: Buffer.from('c4fabac3', 'hex'), answer: '[lines 1-1 of 1; end of file]\n您好' },
  { content: 'a\nb\nc\n', args: { offset: 5 }, answer: 'Error: offset 5 beyond file length (4 lines)' },
  {
    content: 'a\nb\nc',
    args: { offset: 2.7, limit: 1 },
    answer: '[lines 2-2 of 3; continue with offset=3]\nb',
  },
  { content: numbered(6000), answer: /^\[lines 1-2000 of 6000; continue with offset=2001\]\n1\n/ },
  { content: numbered(6000), args: { limit: 9000 }, answer: /^\[lines 1-5000 of 6000; / },
  {
    content: Array(100).fill('x'.repeat(1000)).join('\n'),
    answer: /^\[lines 1-42 of 100; page capped at 32000 tokens; continue with offset=43\]\n/,
  },
  {
    content: Array(100).fill('字'.repeat(1000)).join('\n'),
    answer: /^\[lines 1-21 of 100; page capped at 64KB; continue with offset=22\]\n/,
  },
  { content: 'x'.repeat(3000), answer: /\nx{2000}…\[line truncated\]$/ },
])('read_file gives a page of $content.length characters with $args', async ({ content, args, answer }) => {
  const file_path = write('page.txt', content);
  const page = await call('read_file', { file_path, ...args });
  if (typeof answer === 'string') expect(page).toBe(answer);
  else expect(page).toMatch(answer);
});

test('what the user has uploaded is read to its end, though it is a single line', async () => {
  const file_path = join(DATA_DIR, 'uploads', '17-1.json');
  mkdirSync(dirname(file_path), { recursive: true });
  // This is one line of 22,891 characters, far beyond the 2000 at which a line of another file is
  // cut.
  const json = JSON.stringify(Array.from({ length: 2000 }, (_, id) => ({ id })));
  writeFileSync(file_path, json);
  const [header, ...parts] = (await call('read_file', { file_path })).split('\n');
  expect(header).toMatch(/long lines are parted; end of file\]$/);
  // Joined without anything between them, the parts must give the very text: the page may add line
  // breaks but lose nothing.
  expect(parts.join('')).toBe(json);
});

test('uploads that a message names are found after the data directory was moved, and nothing else in place of a file', async () => {
  for (const place of ['uploads/17-2.txt', 'workspace/ann/plan.txt']) {
    mkdirSync(dirname(join(DATA_DIR, place)), { recursive: true });
    writeFileSync(join(DATA_DIR, place), 'current');
  }
  // A path from before the move: nothing exists there, only its end matches a place in the present
  // data directory.
  const former = (place: string) => ({ file_path: `/former/.vantrel/${place}` });
  expect(await call('read_file', former('uploads/17-2.txt'))).toContain('current');
  const edit = { ...former('workspace/ann/plan.txt'), old_string: 'current', new_string: 'changed' };
  // Only uploads are looked for in the new place. An edit must not reach a workspace file that the
  // path doesn't name, though one with the same ending exists.
  expect(await call('edit_file', edit)).toContain('File not found');
  expect(readFileSync(join(DATA_DIR, 'workspace/ann/plan.txt'), 'utf8')).toBe('current');
  for (const place of ['workspace/ann', 'uploads']) mkdirSync(join(folder, place), { recursive: true });
  // These files lie in folders named like those of the data directory. As they exist, they are
  // read themselves; the other text, "current", would show a mix-up.
  const backup = write('workspace/ann/plan.txt', 'as it was');
  expect(await call('read_file', { file_path: backup })).toContain('as it was');
  const onSite = write('uploads/17-2.txt', 'on the site');
  expect(await call('read_file', { file_path: onSite })).toContain('on the site');
  // Nothing exists here yet, and the new file must appear at this very path.
  const copy = join(folder, 'copy', 'workspace', 'ann', 'plan.txt');
  await call('write_file', { file_path: copy, content: 'a copy' });
  expect(readFileSync(copy, 'utf8')).toBe('a copy');
  expect(resolveExisting('~/site/uploads/')).toBe(join(homedir(), 'site', 'uploads'));
});

test('office files and PDF are read as what they say, page by page', async () => {
  const table = write(
    'costs.xlsx',
    spreadsheet({
      Q1: [
        ['tea', 120],
        ['coffee', 80],
      ],
    }),
  );
  expect(await call('read_file', { file_path: table })).toBe(
    '[lines 1-3 of 3; end of file]\n## Q1\ntea,120\ncoffee,80',
  );
  expect(await call('read_file', { file_path: table, offset: 3 })).toBe(
    '[lines 3-3 of 3; end of file]\ncoffee,80',
  );
  const slides = write('plan.pptx', await presentation([['one', 'two'], ['three']]));
  expect(await call('read_file', { file_path: slides })).toContain('\none two\n\nthree');

  const scanned = write('scan.pdf', pdf([scan('The tea is green')]));
  const document = new PDFDocument();
  for (const text of ['The tea is green', 'The coffee is black']) {
    const page = document.beginPage(400, 300);
    // The font of the scan: not every system has one.
    page.font = '12px Scan';
    page.fillText(text, 20, 40);
    document.endPage();
  }
  const letter = write('letter.pdf', document.close());
  expect(await call('read_file', { file_path: letter })).toMatch(
    /\nThe tea is green\n\nThe coffee is black$/,
  );
  // A scan holds just a picture of its text, so there is nothing to read out, while the letter
  // with the same words drawn as text is readable.
  expect(await call('read_file', { file_path: scanned })).toMatch(
    /^Error: this PDF is a scan: .*add_to_library/,
  );
  // The ending promises an office file but the content is plain text, which must lead to a clear
  // answer and not to a raw error of the parser.
  const broken = write('broken.docx', 'no document');
  expect(await call('read_file', { file_path: broken })).toMatch(/^Error: The file is damaged/);
});

// The content decides, not the name: "photo" has no ending and is still a picture, while "words"
// begins with "PK", like an archive, and is text. Control characters don't make a log a program's
// data, not even 999 zero characters or the \x01 between fields. The program has 11 MiB, more than
// the 10 MiB that can be read, and must be named by its kind and not by its size.
test.each([
  ['photo.jpg', () => scan('tea').encodeSync('jpeg'), /photo\.jpg is a picture, not text\. .*add_to_library/],
  ['photo', () => scan('tea').encodeSync('png'), /photo is a picture/],
  ['old.zip', () => zip({ 'a.txt': 'a' }), /is an archive, not text\. Unpack it/],
  // One that is too large to be read says what it is all the same.
  ['setup', () => Buffer.concat([Buffer.from('\x7fELF'), Buffer.alloc(11 << 20)]), /is a program, not text/],
  ['state.bin', () => Buffer.from(Array.from({ length: 999 }, (_, i) => (i * i) % 251)), /data of a program/],
  [
    'log',
    () => `one${'\0'.repeat(999)}\x07\x1b[1mtwo`,
    /^\[lines 1-1 of 1; end of file\]\none\0+\x07\x1b\[1mtwo$/,
  ],
  ['fix.log', () => '8=FIX.4.4\x0135=D\x0155=TEA\x01', /55=TEA\x01$/],
  ['utf-16.csv', () => Buffer.from('\ufeff茶,5\n', 'utf16le'), /\n茶,5\n$/],
  ['words', () => 'PK and BMW: GIF89a explained', /\nPK and BMW: GIF89a explained$/],
])('read_file says what %s is, or what it says', async (name, content, answer) => {
  // Some cases give their content at once and others as a promise; `await` takes both.
  expect(await call('read_file', { file_path: write(name, await content()) })).toMatch(answer);
});

unixTest('text tools leave office files as they are, and say what works', async () => {
  const contract = await zip({ 'word/document.xml': '<w:t>Contract</w:t>' });
  const existing = write('contract.docx', contract);
  const link = join(folder, 'contract.txt');
  // The link ends in .txt but leads to the office file, so a look at the given name alone would
  // let the text through.
  symlinkSync(existing, link);
  const text = { content: 'Contract' };
  const refusal = /^Error: Word, Excel, .* \(\.md, \.csv, \.html\), or run a script that/;
  // The last three don't exist yet, so they can only be judged by their endings, whatever the case
  // of the letters.
  for (const file_path of [
    existing,
    link,
    join(folder, 'new.PDF'),
    join(folder, 'new.xlsx'),
    join(folder, 'new.odt'),
  ]) {
    for (const tool of ['write_file', 'write_file_safe', 'append_file']) {
      expect(await call(tool, { file_path, ...text }), `${tool} ${file_path}`).toMatch(refusal);
    }
  }
  // The bytes of a zip archive begin with "PK", so the old text would be found: the refusal has to
  // come before the search.
  expect(await call('edit_file', { file_path: existing, old_string: 'PK', new_string: 'Contract' })).toMatch(
    refusal,
  );
  const save = (content: Buffer) =>
    call('write_file_safe', { file_path: existing, content: content.toString('base64'), encoding: 'base64' });
  // Base64 is the one way to save an office file, but the decoded bytes must be such a file: the
  // plain word is refused here, and the real archive is accepted below.
  expect(await save(Buffer.from('Contract'))).toMatch(refusal);
  expect(readFileSync(existing)).toEqual(contract);
  // A refused write must not leave an empty file behind.
  expect(readdirSync(folder)).not.toContain('new.PDF');
  const changed = await zip({ 'word/document.xml': '<w:t>New contract</w:t>' });
  expect(await save(changed)).toMatch(/^Success/);
  expect(readFileSync(existing)).toEqual(changed);
  // Advice to run a script would be of no use to an agent that may not run any.
  const restricted = agentTools({ allowScriptExecution: 'disabled' });
  expect(await restricted.call('write_file', { file_path: existing, ...text })).not.toContain('script');

  const picture = write('photo.png', scan('tea').encodeSync('png'));
  expect(await call('append_file', { file_path: picture, ...text })).toMatch(/is a picture/);
});

test('what is no readable file is refused in words', async () => {
  // One byte more than the limit of 10 MiB, which is 10,485,760.
  const large = write('large.txt', Buffer.alloc(10 * 1024 * 1024 + 1));
  const missing = join(folder, 'missing');
  expect(await call('read_file', { path: missing })).toBe(`Error: File not found: ${missing}`);
  expect(await call('read_file', { path: folder })).toBe(`Error: Not a file: ${folder}`);
  expect(await call('read_file', { path: large })).toBe(
    'Error: File too large (10485761 bytes, max 10485760)',
  );
  // A missing path is no refusal in the sense of `answer`, so it is told with what was tried,
  // "Error reading file", and not with the bare "Error".
  expect(await call('read_file', {})).toBe('Error reading file: a path is required');
  expect(await call('write_file', { file_path: '/etc/x', content: '' })).toBe(
    'Error writing file: Access denied: system path',
  );
});

unixTest('files are written whole, and keep their rights and links', async () => {
  const script = write('run.sh', 'old');
  // If a new file simply took the place of the old one, the right to run it and the link would be
  // lost.
  chmodSync(script, 0o775);
  const link = join(folder, 'link.sh');
  symlinkSync(script, link);
  // Characters are counted, not bytes: these two take six bytes in UTF-8.
  expect(await call('write_file', { file_path: link, content: '你好' })).toBe(
    `Successfully wrote 2 characters to ${link}`,
  );
  expect(readFileSync(script, 'utf8')).toBe('你好');
  expect(statSync(script).mode & 0o777).toBe(0o775);

  const deep = join(folder, 'new/deep/a.json');
  // Content given as an object is written down as JSON, and the missing folders are made.
  await call('write_file', { file_path: deep, content: { a: 1 } });
  expect(JSON.parse(readFileSync(deep, 'utf8'))).toEqual({ a: 1 });
  const append = (content: string) => call('append_file', { file_path: deep, content });
  // The pattern ends right after the path, so it also proves that no note follows. The JSON has no
  // line break at its end, but this text brings one; "Milk" then starts a new line, and "Eggs"
  // goes on in that line and gets the note.
  expect(await append('\n')).toMatch(/ to \S+$/);
  expect(await append('Milk')).toMatch(/ to \S+$/);
  expect(await append('Eggs')).toMatch(/\nThe last line had no line break, so the text goes on in it\.$/);
  // Without content an existing file is kept, while the new file below is made empty.
  expect(await call('write_file', { file_path: deep })).toMatch(/^Error: content is missing/);
  expect(readFileSync(deep, 'utf8')).toMatch(/}\nMilkEggs$/);
  await call('write_file', { file_path: `${deep}.new` });
  expect(readFileSync(`${deep}.new`, 'utf8')).toBe('');
});

// An administrator may write to every file.
test.skipIf(process.getuid?.() === 0)('a write-protected file is left as it is', async () => {
  const file_path = write('protected.txt', 'old');
  chmodSync(file_path, 0o444);
  // The folder itself may be written to, so putting a new file in place of this one would succeed;
  // the protection has to be respected all the same. Which of the two codes comes depends on the
  // system.
  expect(await call('write_file', { file_path, content: 'new' })).toMatch(
    /^Error writing file: E(ACCES|PERM)/,
  );
  expect(readFileSync(file_path, 'utf8')).toBe('old');
});

test('a file keeps its text when the new one is given under another name', async () => {
  const file_path = join(folder, 'kept.txt');
  await call('write_file', { path: file_path, content: 'old' });
  // "path" is understood for "file_path" above, but "text" is not taken for the content. Had it
  // been ignored, the write would have emptied the file and reported success.
  for (const tool of ['write_file', 'write_file_safe', 'append_file']) {
    expect(await call(tool, { file_path, text: 'new' })).toMatch(
      /^Error: there is no text\. Arguments: file_path, /,
    );
  }
  expect(readFileSync(file_path, 'utf8')).toBe('old');
  expect(await call('list_directory', { directory: folder })).toContain('there is no directory');
});

test('base64 content is checked, and written byte by byte', async () => {
  const file_path = join(folder, 'decoded');
  const save = (content: string) => call('write_file_safe', { file_path, content, encoding: 'base64' });
  // Spaces and line breaks within the base64 text are allowed.
  expect(await save('5L2g\n5aW9 IQ==')).toBe(`Successfully wrote ${file_path} (3 characters)`);
  expect(readFileSync(file_path, 'utf8')).toBe('你好!');
  // Node decodes all of these without complaint, so the tool must check them itself: one "=" too
  // few, one too many, a foreign character, and bits left over at the end. "IR==" gives the same
  // byte as "IQ==", but its last four bits are not zero.
  for (const broken of ['5L2g5aW9IQ=', '5L2g5aW9IQ===', 'a$bc', '5L2g5aW9IR==']) {
    expect(await save(broken)).toMatch(/^Error: content is not valid base64\. /);
  }
  // These bytes are not valid UTF-8 and would be changed on a way through text. The name of the
  // encoding may be in capitals.
  await call('write_file_safe', { file_path, content: '/9j/4A==', encoding: 'BASE64' });
  expect(readFileSync(file_path)).toEqual(Buffer.from([0xff, 0xd8, 0xff, 0xe0]));
});

// A case without `after` expects the file to stay as it was. In the first one the signs "$&", "$'"
// and "$1" must arrive literally; the result has 17 characters with its line break.
test.each([
  {
    edit: { old_string: 'two', new_string: "$& $' $1" },
    after: "one $& $' $1 one\n",
    answer: /: replaced 1 occurrence, file now 17 /,
  },
  {
    edit: { old_string: 'one', new_string: '1', replace_all: true },
    after: '1 two 1\n',
    answer: /: replaced 2 occurrences, /,
  },
  { edit: { old_string: 'two ', new_string: '' }, after: 'one one\n', answer: /^Successfully edited / },
  {
    edit: { old_string: 'one', new_string: '1' },
    answer: /^Error: old_string matches 2 locations .* replace all 2 /,
  },
  { edit: { old_string: 'ONE', new_string: '1' }, answer: /^Error: old_string not found in file\. / },
  {
    edit: { old_string: 'two', new_string: 'two' },
    answer: /^Error: old_string and new_string are identical/,
  },
  { edit: { old_string: '', new_string: 'a' }, answer: 'Error: old_string must be a non-empty string' },
  { edit: { old_string: 'two' }, answer: /^Error: new_string must be a string/ },
])('edit_file with $edit', async ({ edit, after = 'one two one\n', answer }) => {
  const file_path = write('edit.txt', 'one two one\n');
  expect(await call('edit_file', { file_path, ...edit })).toMatch(answer);
  expect(readFileSync(file_path, 'utf8')).toBe(after);
});

// Each case has the file, the old text, the new text and the result. Old text with "\n" matches
// "\r\n" and the reverse, and the new text takes the line ends of the file. The third case names
// the line ends themselves, so these are what changes. In the last one the old text has single
// letters for what the file stores in two parts, and the word that isn't replaced keeps its two
// parts.
test.each([
  // What was written by another program, with a line that came in without its end.
  ['a\r\nb\r\nc\nd\r\n', 'b\nc\nd', 'B\nC', 'a\r\nB\r\nC\r\n'],
  ['a\r\nb\r\n', 'b', 'b\nc', 'a\r\nb\r\nc\r\n'],
  ['a\r\nb\r\n', '\r\n', '\n', 'a\nb\n'],
  ['a\nb\n', 'a\r\nb', 'a\r\nc', 'a\nc\n'],
  ['Scho\u0308ne Bru\u0308cke\r\n한국 u\u0308ber', 'Brücke\n한국', 'Tür', 'Scho\u0308ne Tür u\u0308ber'],
])(
  'edit_file finds texts whichever way their lines and letters are written, and keeps that: %j',
  async (before, old, edit, after) => {
    const file_path = write('lines.txt', before);
    // The third case has two matches and would be refused without `replace_all`.
    await call('edit_file', { file_path, old_string: old, new_string: edit, replace_all: true });
    expect(readFileSync(file_path, 'utf8')).toBe(after);
  },
);

test('a file in another encoding stays as it is', async () => {
  const gbk = Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 0x0a, 0x61]);
  const file_path = write('gbk.txt', gbk);
  // The letter "a" does occur in the file, so the refusal is due to the encoding and not to a text
  // that wasn't found.
  const edit = { file_path, old_string: 'a', new_string: 'b' };
  expect(await call('edit_file', edit)).toMatch(/^Error: the file is not UTF-8 text/);
  const append = (content: string) => call('append_file', { file_path, content });
  // Appended as UTF-8, this character would leave a file in two encodings. The plain "b" below has
  // the same byte in both and may be added.
  expect(await append('茶')).toMatch(/^Error: the file is written in gb18030/);
  expect(readFileSync(file_path)).toEqual(gbk);
  expect(await append('b')).toMatch(/^Success/);
});

unixTest('a folder is listed with its own folders first', async () => {
  const path = join(folder, 'listed');
  mkdirSync(join(path, 'zoo'), { recursive: true });
  for (const name of ['b.txt', 'A.txt', 'c.txt']) write(`listed/${name}`, 'xy');
  // A link to nothing has no size to tell, but it must be listed and not make the whole list fail.
  symlinkSync('nowhere', join(path, 'gone'));
  expect(await call('list_directory', { path })).toBe(
    [
      `Contents of ${path}:`,
      '-'.repeat(40),
      '[DIR]  zoo',
      '[FILE] A.txt (2 bytes)',
      '[FILE] b.txt (2 bytes)',
      '[FILE] c.txt (2 bytes)',
      '[FILE] gone',
    ].join('\n'),
  );
  const missing = join(path, 'none');
  expect(await call('list_directory', { dir_path: missing })).toBe(`Error: Directory not found: ${missing}`);
});

unixTest('a link leads to no system folder, and what is no regular file is left alone', async () => {
  const link = join(folder, 'system');
  symlinkSync('/etc', link);
  // The target doesn't exist, so the link can't be followed to a real file, yet an append through
  // it would create one in the system folder.
  const ahead = join(folder, 'ahead');
  symlinkSync('/etc/not-there-yet', ahead);
  const pipe = join(folder, 'pipe');
  // Opening a pipe that nobody writes to would wait without end, so the kind of file must be
  // checked before it is opened.
  execFileSync('mkfifo', [pipe]);
  expect(await call('read_file', { path: join(link, 'passwd') })).toContain('Access denied: system path');
  expect(await call('append_file', { path: ahead, content: 'x' })).toContain('Access denied: system path');
  expect(await call('read_file', { path: pipe })).toBe(`Error: Not a file: ${pipe}`);
  for (const name of ['append_file', 'write_file'])
    expect(await call(name, { path: pipe, content: 'x' })).toBe(`Error: Not a file: ${pipe}`);
});

unixTest.each([
  'config/models.json',
  'db/morlith.db',
  'vectors.db-wal',
  'litellm-proxy/config.yaml',
  'connectors/feishu/state.json',
])('no file tool reads or writes %s of the workbench, through a link neither', async name => {
  const path = join(DATA_DIR, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'secret');
  // The link lies in an ordinary folder under another name, so only its target tells what it is.
  const link = join(folder, `link-${basename(name)}`);
  symlinkSync(path, link);
  for (const file_path of [path, link]) {
    const content = 'x';
    // Each tool gets just enough arguments to reach the file, so that the refusal is about the
    // path and not about a missing text.
    for (const [tool, args] of Object.entries({
      read_file: {},
      write_file: { content },
      write_file_safe: { content },
      append_file: { content },
      edit_file: { old_string: 'secret', new_string: 'x' },
      run_script: {},
    })) {
      expect(await call(tool, { file_path, ...args })).toContain(
        'Access denied: settings and records of the workbench',
      );
    }
  }
  // Libraries get their files as a list inside a JSON text, a separate way in that needs the same
  // refusal.
  const source_files_json = JSON.stringify([link]);
  const library_id = /id: (.+)$/.exec(await call('create_library', { name }))![1];
  expect(await call('add_to_library', { library_id, source_files_json })).toContain('Access denied');
  expect(readFileSync(path, 'utf8')).toBe('secret');
  rmSync(path);
});

unixTest('an agent without scripts writes nothing that runs by itself', async () => {
  // Makes "~" lead to the temporary folder, so that the start files of whoever runs the tests are
  // not touched.
  vi.stubEnv('HOME', folder);
  const restricted = agentTools({ allowScriptExecution: 'disabled' });
  const hidden = join(folder, '.config');
  mkdirSync(hidden);
  // "~/open" is another name for "~/.config", so a rule that looks for the hidden folder in the
  // given path would miss it.
  symlinkSync(hidden, join(folder, 'open'));
  const write = (tools: typeof restricted, path: string) =>
    tools.call('write_file', { path, content: 'echo mine' });
  const running = [
    '~/.bashrc',
    '~/open/autostart/x.desktop',
    '~/Library/LaunchAgents/x.plist',
    'build/server.js',
    '~/work/.git/config',
  ];
  for (const path of running)
    expect(await write(restricted, path)).toMatch(/^Error: you may not run scripts/);
  // These resemble the refused places but nothing runs from them: a hidden note, a list of ignored
  // files, a plain file in the library folder and a report in the workspace.
  const honest = [
    '~/notes/.hidden',
    '~/notes/.gitignore',
    '~/Library/x',
    join(DATA_DIR, 'workspace/a1/report.md'),
  ];
  for (const path of honest) expect(await write(restricted, path)).toContain('Successfully wrote');
  // The same file is open to an agent with the default rights, so it is the rights that decide and
  // not the place alone.
  expect(await write(agentTools({}), '~/.bashrc')).toContain('Successfully wrote');
  vi.unstubAllEnvs();
});

unixTest('an agent without scripts changes no settings, but may learn', async () => {
  const persona = {
    id: 'a1',
    name: 'Ada',
    allowScriptExecution: 'disabled' as const,
    backstory: '',
    experience: '',
  };
  writeAgentMd(persona);
  const tools = agentTools(persona);
  const own = join(DATA_DIR, 'agents/a1.md');
  const other = join(folder, 'persona.md');
  // The first edit goes through this link, whose name doesn't show that it leads to settings.
  symlinkSync(own, other);
  const edit = (path: string, old_string: string, new_string: string) =>
    tools.call('edit_file', { path, old_string, new_string });
  const refusal = 'Error: you may not change settings. Ask the user to do it.';
  // The agent would give itself the right to run scripts with this.
  expect(await edit(other, 'allowScriptExecution: disabled', 'allowScriptExecution: allow_all')).toBe(
    refusal,
  );
  // Neither a new persona nor a rewrite of its own is allowed, as either could carry other rights.
  for (const path of ['agents/new.md', 'agents/a1.md'])
    expect(await tools.call('write_file', { path: join(DATA_DIR, path), content: '{}' })).toBe(refusal);
  // Even an empty addition is refused: whether the text would change anything is not asked.
  expect(await tools.call('append_file', { path: own, content: '' })).toBe(refusal);
  // The old text is what the file holds for an empty experience. The experience is the part of its
  // own persona that the agent may change.
  expect(await edit(own, '(暂无经验积累)', '- Likes lists')).toContain('Successfully edited');
  // Read back from the file: the experience is new and the right is still disabled.
  expect(parseAgentMd('a1')).toMatchObject({ allowScriptExecution: 'disabled', experience: '- Likes lists' });
});

test('an agent that rewrites a persona announces it', async () => {
  const heard: object[] = [];
  // Collects the events until `stop` is called, so that those of other tests don't count.
  const stop = addListener((event, data) => heard.push({ event, ...data }));
  const file_path = join(DATA_DIR, 'agents/agent-007.md');
  await call('write_file', { file_path, content: 'one' });
  await call('edit_file', { file_path, old_string: 'one', new_string: 'two' });
  // Neither this file nor the next is a persona: one has another ending, the other lies a folder
  // deeper.
  await call('write_file', { file_path: join(DATA_DIR, 'agents/notes.txt'), content: '' });
  await call('write_file', { file_path: join(DATA_DIR, 'agents/more/a.md'), content: '' });
  stop();
  // One event for the write and one for the edit; the id is the name of the file without ".md".
  expect(heard).toEqual(Array(2).fill({ event: 'agent_updated', id: 'agent-007' }));
});
