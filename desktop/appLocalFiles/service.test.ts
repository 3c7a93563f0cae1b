/*
 * Runs `createService` through `invoke` and `cancel` as the workbench's page would, on a real
 * temporary folder but with fake dialogs, clipboard and download. Before each test the shared
 * variables are reset and a new service is started. The fakes read those variables at the moment
 * of the call, so a test sets `choose`, `answer`, `port` or `picture` and then asks. `ask` turns a
 * reply into its result or its message, and `asked` shows what reached the outside.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { NativeImage } from 'electron';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createService } from './service.ts';

let dataDir: string;
let folder: string;
/** What the user chooses in the next dialog, or does meanwhile. */
let choose: () => string | Promise<string>;
let port: number | null;
let answer: () => Response | Promise<Response>;
/**
 * Three fakes write here in the order of their calls: the save dialog its proposed name, the
 * download its URL with headers, the clipboard the length of the PNG.
 */
let asked: unknown[];
let picture: NativeImage | null;
let service: ReturnType<typeof createService>;
beforeEach(() => {
  // The system's temporary folder may itself lie behind a symbolic link. Resolved first, the path
  // holds no links but those that a test makes.
  dataDir = realpathSync(mkdtempSync(join(tmpdir(), 'vantrel-local-')));
  folder = join(dataDir, 'Photos');
  mkdirSync(folder);
  choose = () => folder;
  port = 4000;
  answer = () => new Response('content');
  asked = [];
  picture = null;
  service = start();
});
afterEach(() => rmSync(dataDir, { recursive: true }));

/**
 * The window and the event must share this very object, since the service compares senders by
 * identity. Its id becomes part of the owner, here "7 doc".
 */
const webContents = { id: 7 };
const page = { sender: webContents, senderFrame: { parent: null } } as never;

/** As PNG, only its first bytes count here. */
const image = (width: number, height: number, size = 10) =>
  ({
    isEmpty: () => width === 0,
    getSize: () => ({ width, height }),
    // `describeImage` looks only at the length of these bytes, so zeros are enough, and `size` can
    // take them past the limit.
    toPNG: () => Buffer.alloc(size),
  }) as NativeImage;

/**
 * Called again within a test, it gives a service that has no open folders but the same `dataDir`,
 * as after a restart. No locale is passed, so the refusals come in Chinese.
 */
function start() {
  return createService({
    getWindow: () => ({ webContents, isDestroyed: () => false }) as never,
    getServerPort: () => port,
    dataDir,
    dialog: {
      showOpenDialog: async () => {
        const path = await choose();
        // An empty choice stands for a dialog that the user has cancelled.
        return { canceled: !path, filePaths: [path] };
      },
      showSaveDialog: (async (_window: unknown, { defaultPath }: { defaultPath: string }) => {
        asked.push(defaultPath);
        const filePath = await choose();
        return { canceled: !filePath, filePath };
      }) as never,
    },
    clipboard: {
      read: async () => picture,
      write: async png => void asked.push(png.length),
      // The byte after the eight of the signature sets the width in hundreds: 81 gives 8100
      // pixels, 82 gives 8200. With the signature alone the picture is empty.
      decode: bytes => (bytes.length > 8 ? image(bytes[8]! * 100, 1) : image(0, 0)),
    },
    download: (async (url: string, { headers }: { headers?: object }) => {
      asked.push([url, headers]);
      return answer();
    }) as never,
  });
}

const PERMISSIONS: Record<string, string> = {
  saveAs: 'saveAs',
  clipboardReadImage: 'clipboardImageRead',
  clipboardWriteImage: 'clipboardImageWrite',
};
/**
 * `more` is spread last, so a test can replace the app, the document or the permissions.
 */
const request = (operation: string, args: object = {}, more: object = {}) => {
  const permissions = { [PERMISSIONS[operation] ?? 'localDirectory']: true };
  return { operation, appId: 'app', documentId: 'doc', permissions, args, ...more };
};
/** The result, or the text of the refusal. */
async function ask(operation: string, args?: object, more?: object): Promise<any> {
  const { result, error } = (await service.invoke(page, request(operation, args, more))) as any;
  return error ? error.message : result;
}
const names = async (id: string, args: object = {}) =>
  (await ask('listPickedDirectory', { id, ...args })).entries.map(({ name }: { name: string }) => name);

test('only the page of the workbench asks, and for what the app declares', async () => {
  // The first sender is a frame inside the page. The second has the right id, 7, but is another
  // object.
  const frame = { sender: webContents, senderFrame: { parent: {} } } as never;
  const other = { sender: { id: 7 }, senderFrame: { parent: null } } as never;
  const refused = { code: 'PERMISSION_DENIED', message: '仅应用主窗口可以请求本地文件能力' };
  for (const sender of [frame, other]) {
    expect(await service.invoke(sender, request('pickDirectory'))).toEqual({ error: refused });
    expect(service.cancel(sender, { appId: 'app', documentId: 'doc' })).toEqual({ ok: false });
  }
  // Every plain object inherits a `constructor`, so a lookup that didn't ask for own keys would
  // find an operation here.
  expect(await ask('constructor')).toBe('未知本地文件操作');
  expect(await ask('saveAs', {}, { appId: '../a' })).toBe('应用或文档标识无效');
  // A truthy value is not enough: the permission has to be exactly `true`.
  expect(await ask('saveAs', {}, { permissions: { saveAs: 'allow' } })).toBe('应用未声明这项本地能力');
});

test('a folder is listed page by page, and shows nothing but its own files', async () => {
  // Padded to three digits, the names sort as their numbers do, so the first entry is known to be
  // 000.txt.
  for (let n = 0; n < 250; n++) writeFileSync(join(folder, `${String(n).padStart(3, '0')}.txt`), 'text');
  writeFileSync(join(folder, 'photo.JPG'), '');
  mkdirSync(join(folder, 'deeper'));
  symlinkSync(dataDir, join(folder, 'out'));
  symlinkSync(join(folder, '000.txt'), join(folder, 'link.txt'));
  const { id, ...shown } = await ask('pickDirectory');
  expect(shown).toEqual({ name: 'Photos', persisted: false });

  const first = await ask('listPickedDirectory', { id, extensions: ['txt'], limit: 0 });
  expect(first.entries).toHaveLength(100);
  expect(first.entries[0]).toMatchObject({ name: '000.txt', size: 4, type: 'text/plain' });
  expect(first.next_cursor).toBe('100');
  // 250 texts and one photo make 251 files, which leaves 51 after the first 200. The subfolder and
  // both links are not counted.
  const last = await ask('listPickedDirectory', { id, cursor: '200', limit: 500 });
  expect([last.entries.length, last.next_cursor]).toEqual([51, null]);
  expect(await names(id, { extensions: ['.JPG'] })).toEqual(['photo.JPG']);
  expect(await ask('listPickedDirectory', { id, cursor: -1 })).toBe('列表游标无效');
  expect(await ask('listPickedDirectory', { id, extensions: ['.tar.gz'] })).toBe('扩展名过滤格式无效');

  const fileId = first.entries[0].id;
  expect(await ask('readPickedFile', { id, fileId })).toMatchObject({ name: '000.txt', size: 4 });
  rmSync(join(folder, '000.txt'));
  // The link leads to a file of the same folder and is refused all the same.
  symlinkSync(join(folder, '001.txt'), join(folder, '000.txt'));
  expect(await ask('readPickedFile', { id, fileId })).toBe('文件不在已选择目录内');
  rmSync(join(folder, '000.txt'));
  expect(await ask('readPickedFile', { id, fileId })).toBe('文件已不存在或不可读取');

  renameSync(folder, `${folder} 2`);
  // The old path now leads to the very same folder, but through a link, and that counts as
  // replaced.
  symlinkSync(`${folder} 2`, folder);
  expect(await ask('listPickedDirectory', { id })).toBe('目录已不存在或已被替换');
});

test('files are read up to their limit, two at a time', async () => {
  writeFileSync(join(folder, 'large'), '');
  // Gives the file exactly 64 MB without writing that much content.
  truncateSync(join(folder, 'large'), 64 * 1024 ** 2);
  const { id } = await ask('pickDirectory');
  const [{ id: fileId }] = (await ask('listPickedDirectory', { id })).entries;
  const read = () => ask('readPickedFile', { id, fileId });
  // All three start before any of them has waited for the disk. The count goes up at once, so the
  // third finds two running.
  const [first, second, third] = await Promise.all([read(), read(), read()]);
  expect([first.size, second.size, third]).toEqual([64 * 1024 ** 2, 64 * 1024 ** 2, '同时读取的文件过多']);
  // One byte over the limit. That the size is what refuses it also shows that the earlier reads
  // have given back their places.
  truncateSync(join(folder, 'large'), 64 * 1024 ** 2 + 1);
  expect(await read()).toBe('文件不是普通文件或超过 64MB 上限');
});

test('what a document was opened ends with it, and what is remembered is for its app alone', async () => {
  const { id } = await ask('pickDirectory', { persist: true, extensions: ['txt'] });
  writeFileSync(join(folder, 'a.txt'), '');
  writeFileSync(join(folder, 'b.md'), '');
  service.cancel(page, { appId: 'app', documentId: 'doc' });
  expect(await ask('listPickedDirectory', { id })).toBe('目录授权已失效，请重新选择或恢复');

  // The new service knows only what was written to `dataDir`. The id is restored for another
  // document of the same app, but not for another app.
  service = start();
  const next = { documentId: 'next' };
  expect(await ask('restoreDirectory', { id }, { appId: 'other' })).toBe('持久目录记录不存在');
  expect(await ask('restoreDirectory', { id }, next)).toEqual({ id, name: 'Photos', persisted: true });
  // Of the two files only a.txt is listed: the filter of the first choice was remembered with the
  // folder.
  expect((await ask('listPickedDirectory', { id }, next)).entries).toHaveLength(1);
  expect(await ask('releaseDirectory', { id }, next)).toBe(true);
  expect(await ask('restoreDirectory', { id }, next)).toBe('持久目录记录不存在');
  expect(readFileSync(join(dataDir, 'app-local-directories.json'), 'utf8')).toBe('{}');
});

test('a page that closes while its user chooses gets nothing', async () => {
  // Keeps the dialog open until the test resolves it, so that other requests and the cancel fall
  // in between.
  const choice = Promise.withResolvers<string>();
  choose = () => choice.promise;
  const picked = ask('pickDirectory', { persist: true });
  expect(await ask('clipboardReadImage')).toBe('请完成当前本地操作后再试');
  // Turns are kept for each document, so the open dialog of one doesn't hold up another.
  expect(await ask('clipboardReadImage', {}, { documentId: 'other' })).toBe(null);
  service.cancel(page, { appId: 'app', documentId: 'doc' });
  choice.resolve(folder);
  expect(await picked).toBe('操作已随页面关闭而取消');
  // Although `persist` was asked for, no record was written beside the folder.
  expect(readdirSync(dataDir)).toEqual(['Photos']);
  choose = () => '';
  expect(await ask('pickDirectory')).toBe(null);
});

test('a file of the app is saved where the user wants it, whole or not at all', async () => {
  const target = join(folder, 'report.pdf');
  writeFileSync(target, 'old');
  choose = () => target;
  const save = (args: object = {}) => ask('saveAs', { path: 'out/a b.pdf', ...args });
  expect(await save({ path: '/etc/passwd' })).toBe('另存来源必须是应用工作区内的相对路径');
  expect(await save({ path: '~/a' })).toBe('另存来源必须是应用工作区内的相对路径');
  // A bad path is refused before the user sees a dialog and before anything is fetched.
  expect(asked).toEqual([]);

  // The name loses its folder and then its line break, which leaves "Report.pdf". The key of the
  // request goes into the header.
  expect(await save({ suggestedName: '../\nReport.pdf', apiKey: 'k' })).toEqual({ saved: true });
  const url = 'http://127.0.0.1:4000/api/apps/app/bridge/fs-file?path=out%2Fa%20b.pdf';
  expect(asked).toEqual(['Report.pdf', [url, { Authorization: 'Bearer k' }]]);
  expect(readFileSync(target, 'utf8')).toBe('content');

  answer = () => new Response('', { status: 404 });
  expect(await save()).toBe('工作区源文件不可读取');
  // The body fails while it is read, after a good status. Such an error is none of the service's
  // own faults, so the general message for a failed save is expected.
  const broken = new ReadableStream({
    start(controller) {
      controller.enqueue(new Uint8Array(10));
      controller.error(new Error('the backend has ended'));
    },
  });
  answer = () => new Response(broken);
  expect(await save()).toBe('保存失败，请检查目标位置是否可写');
  // The page closes during the download, yet the answer still arrives in full. The check after the
  // last piece refuses it before the target is replaced.
  answer = () => {
    service.cancel(page, { appId: 'app', documentId: 'doc' });
    return new Response('late');
  };
  expect(await save()).toBe('操作已随页面关闭而取消');
  port = null;
  expect(await save()).toBe('应用后端尚未就绪');
  // After four failures the folder holds just the target, with the content of the one save that
  // succeeded, and no partial file.
  expect([readdirSync(folder), readFileSync(target, 'utf8')]).toEqual([['report.pdf'], 'content']);
});

test('pictures are copied as PNG', async () => {
  const png = (...rest: number[]) =>
    new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, ...rest]);
  const copy = (data: unknown) => ask('clipboardWriteImage', { data });
  expect(await copy(png(81))).toEqual({ written: true });
  // Nine bytes went in and ten were written: the clipboard gets the decoded picture encoded anew,
  // not the bytes of the app.
  expect(asked).toEqual([10]);
  const refused: [unknown, string][] = [
    ['text', '图片数据必须是二进制'],
    [new Uint8Array(20 * 1024 ** 2 + 1), '图片超过大小上限'],
    [new Uint8Array([0xff, 0xd8, 0xff]), '剪贴板写入只接受 PNG 图片'],
    [png(), '剪贴板写入只接受 PNG 图片'],
    [png(82), '图片尺寸为空或超过 8192 像素上限'],
  ];
  // The size is checked before the signature, so the large array of zeros is called too large and
  // not a wrong format.
  for (const [data, message] of refused) expect(await copy(data)).toBe(message);

  expect(await ask('clipboardReadImage')).toBe(null);
  picture = image(2, 3);
  expect(await ask('clipboardReadImage')).toMatchObject({ width: 2, height: 3, type: 'image/png' });
  picture = image(2, 3, 20 * 1024 ** 2 + 1);
  expect(await ask('clipboardReadImage')).toBe('PNG 图片超过 20MB 上限');
});
