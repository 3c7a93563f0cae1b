/*
 * Builds archives in a fresh temporary folder for each test and runs them through packing,
 * checking and unpacking. Hostile ones come from `write`, which forges names, and `writeWithSize`,
 * which forges a size; both leave their result in `file`, where `extractZip`, `inspectArchive` or
 * `openArchive` read it. The tables of refusals also check that no `target` stays behind. Tests
 * that depend on Unix rights, paths or `/proc` go through `unixTest`.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { unixTest } from '../../../testing/unixTest.ts';
import { extractZip, inspectArchive, packArchive, safePackagePath } from './index.ts';
import { openArchive } from './open.ts';

let folder: string;
let file: string;
/**
 * Neither this folder nor its parent `out` exists beforehand, so its absence after a refusal means
 * that nothing was unpacked or that all of it was removed.
 */
let target: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'archives-'));
  file = join(folder, 'package.zip');
  target = join(folder, 'out', 'package');
});
afterEach(() => rmSync(folder, { recursive: true }));

type Entry = [name: string, content?: string, mode?: number];

/** An archive with names that no honest program writes. */
async function write(...entries: Entry[]): Promise<Buffer> {
  const archive = new ZipFile();
  // `yazl` itself rejects names such as `../a.txt`, so it gets harmless ones of the same byte
  // length: `_______0` for that one. With equal lengths, the offsets and name lengths in the
  // archive stay true after the exchange.
  const standIns = entries.map(([name], index) => String(index).padStart(Buffer.byteLength(name), '_'));
  for (const [index, [, content = 'text', mode]] of entries.entries())
    archive.addBuffer(Buffer.from(content), standIns[index]!, { mode, compress: false });
  archive.end();
  // In latin1 each byte is one character, so binary data survives the way through a string. The
  // exchange reaches a name in both places where a zip holds it: before the content and in the
  // directory.
  let bytes = (await buffer(archive.outputStream)).toString('latin1');
  for (const [index, [name]] of entries.entries())
    bytes = bytes.replaceAll(standIns[index]!, Buffer.from(name).toString('latin1'));
  writeFileSync(file, bytes, 'latin1');
  return Buffer.from(bytes, 'latin1');
}

/** The archive says that its first file is so large, whatever it holds. */
async function writeWithSize(content: string, size: number): Promise<void> {
  const bytes = await write(['file.txt', content]);
  // In a directory record, which begins with this signature, the unpacked size stands 24 bytes in.
  // The content and the header before it keep the true size.
  bytes.writeUInt32LE(size, bytes.indexOf('PK\u0001\u0002') + 24);
  writeFileSync(file, bytes);
}

/**
 * File type and rights together, as Unix keeps them: `0o120000` marks a link, `0o010000` a pipe.
 */
const LINK = 0o120777;
const PIPE = 0o010644;

describe('refuses, and leaves nothing of', () => {
  // Nearly all of these fail while the directory is read, before `target` is made. A file that is
  // also a folder passes that check, since `a` and `a/b.txt` are different keys; only making the
  // folder `a` over the written file fails, and `unpack` then removes everything.
  test.each<[string, string, Entry[]]>([
    ['a path that climbs out', '非法包路径: ../a.txt', [['ok.txt'], ['../a.txt']]],
    ['a path with a dot for a folder', '非法包路径: a/./b.txt', [['a/./b.txt']]],
    ['a path with an empty folder', '非法包路径: a//b.txt', [['a//b.txt']]],
    ['a path from the root', '非法包路径: /etc/a', [['/etc/a']]],
    ['a path with a drive', '非法包路径: C:/a.txt', [['C:/a.txt']]],
    ['a backslash', '非法包路径: a\\b.txt', [['a\\b.txt']]],
    ['a long path', `非法包路径: ${'a'.repeat(1001)}`, [['a'.repeat(1001)]]],
    ['a path that comes twice', '包内路径重复: a.txt', [['a.txt'], ['a.txt']]],
    ['a file that is also a folder', '包内路径重复: a/b.txt', [['a'], ['a/b.txt']]],
    ['runtime data', '安装包不得携带 runtime-data、日志或本机授权状态', [['runtime/runtime-data/a.log']]],
    ['a link', '安装包不得包含符号链接: link', [['link', '/etc/passwd', LINK]]],
    ['a pipe', '安装包包含不支持的特殊文件: pipe', [['pipe', '', PIPE]]],
    ['a folder with content', '安装包包含不支持的特殊文件: folder', [['folder/', 'text']]],
  ])('%s', async (_name, message, entries) => {
    await write(...entries);
    await expect(extractZip(file, target)).rejects.toThrow(message);
    expect(existsSync(target)).toBe(false);
  });

  // The first case fails while content is still flowing, as soon as the count passes 10; the
  // second only at the end, with 4 bytes of 10.
  test.each([
    ['more than was promised', 'x'.repeat(100_000), 10, '包内文件展开大小与目录声明不符: file.txt'],
    ['less than was promised', 'text', 10, '包内文件展开大小不符: file.txt'],
  ])('%s', async (_name, content, size, message) => {
    await writeWithSize(content, size);
    await expect(extractZip(file, target)).rejects.toThrow(message);
    expect(existsSync(target)).toBe(false);
  });

  test('a damaged file', async () => {
    const bytes = await write(['file.txt', 'sound content']);
    // One letter changes and no length does, so only the checksum can tell.
    bytes.write('S', bytes.indexOf('sound'));
    writeFileSync(file, bytes);
    await expect(extractZip(file, target)).rejects.toMatchObject({ code: 'ARCHIVE_DAMAGED' });
    expect(existsSync(target)).toBe(false);
  });

  test('what is no archive', async () => {
    writeFileSync(file, 'a letter');
    await expect(extractZip(file, target)).rejects.toMatchObject({ code: 'ARCHIVE_UNREADABLE' });
  });
});

test('refuses too many or too large files before it writes any', async () => {
  // Two files with 5 bytes each: 10 in all. A limit of 9 refuses them and one of exactly 10
  // doesn't, because only more than the limit is too much.
  await write(['a', '12345'], ['b', '12345']);
  const refused = { code: 'ARCHIVE_TOO_LARGE', message: '安装包展开后的文件数或大小超过限制' };
  await expect(inspectArchive(file, { maxFiles: 1 })).rejects.toMatchObject(refused);
  await expect(extractZip(file, target, { maxBytes: 9 })).rejects.toMatchObject(refused);
  expect((await inspectArchive(file, { maxBytes: 10, maxFiles: 2 })).bytes).toBe(10);
});

test('takes what is sound of the files of a user', async () => {
  // The first two are left out without an error, for their path and their type. The third would be
  // refused in a package, but a user's own files may have such a folder.
  await write(['../a.txt'], ['link', '/etc/passwd', LINK], ['notes/runtime-data/log.txt']);
  using archive = await openArchive(file, { isLenient: true });
  expect(archive.entries.map(({ path }) => path)).toEqual(['notes/runtime-data/log.txt']);
});

unixTest('unpacks what was packed, with the rights of its files', async () => {
  const program = join(folder, 'program.sh');
  writeFileSync(program, 'echo 茶', { mode: 0o755 });
  const members = [
    { path: 'empty/' },
    { path: 'bin/启动.sh', file: program },
    { path: 'rows.json', text: ['[', ']'] },
  ];
  writeFileSync(file, await buffer(packArchive(members)));
  const { entries, sha256 } = await extractZip(file, target);
  // Sizes count bytes, not characters: `echo 茶` has 5 of ASCII and 3 for the last sign. The folder
  // has lost its slash.
  expect(entries.map(({ path, type, bytes }) => [path, type, bytes])).toEqual([
    ['empty', 'Directory', 0],
    ['bin/启动.sh', 'File', 8],
    ['rows.json', 'File', 2],
  ]);
  expect(sha256).toMatch(/^[0-9a-f]{64}$/);
  expect(readFileSync(join(target, 'bin', '启动.sh'), 'utf8')).toBe('echo 茶');
  expect(statSync(join(target, 'bin', '启动.sh')).mode & 0o7777).toBe(0o755);
  expect(readFileSync(join(target, 'rows.json'), 'utf8')).toBe('[]');
});

unixTest('drops the rights that make a program run as its owner, and hides files without any', async () => {
  // Only the lowest nine bits are kept: `0o104755` becomes `0o755`. Of `0o100000` nothing remains,
  // and 0 falls back to `0o600`.
  await write(['root', 'text', 0o104755], ['plain', 'text', 0o100000]);
  await extractZip(file, target);
  const modes = ['root', 'plain'].map(name => statSync(join(target, name)).mode & 0o7777);
  expect(modes).toEqual([0o755, 0o600]);
});

unixTest('tells of a file that has gone, and closes the one that nobody waits for any more', async () => {
  const missing = packArchive([{ path: 'a', file: join(folder, 'missing') }]);
  await expect(buffer(missing)).rejects.toThrow('ENOENT');

  const large = join(folder, 'large');
  // Random bytes don't shrink, so the archive is far larger than the stream's buffers, and the
  // file stays open while nobody reads on.
  writeFileSync(large, randomBytes(10_000_000));
  const cancelled = packArchive([{ path: 'large', file: large }]);
  await new Promise(resolve => cancelled.once('readable', resolve));
  const isOpen = () =>
    readdirSync('/proc/self/fd').some(fd => {
      // A descriptor may be gone by the time it is looked at, such as the one that listed this
      // very folder.
      try {
        return statSync(`/proc/self/fd/${fd}`).ino === statSync(large).ino;
      } catch {
        return false;
      }
    });
  // Without seeing it open first, the check after `destroy` would also pass for a file that was
  // never opened.
  await expect.poll(isOpen).toBe(true);
  cancelled.destroy();
  await expect.poll(isOpen).toBe(false);
});

unixTest('keeps a joined path within its folder', () => {
  expect(safePackagePath('/data/docs', 'a', 'b')).toBe('/data/docs/a/b');
  expect(safePackagePath('/data/docs', '..notes')).toBe('/data/docs/..notes');
  // `../docs-2` begins with the same letters as the root, so comparing the start of the paths
  // wouldn't be enough. An absolute segment makes `resolve` forget the root.
  for (const way of ['..', '../docs-2', '/etc']) {
    expect(() => safePackagePath('/data/docs', way)).toThrow('Invalid package path');
  }
});
