/*
 * Drives the document API over HTTP and checks its answers, the files on disk and the live events.
 * One backend with one data directory serves all tests, so what a test leaves behind is there for
 * those after it, and several rely on the document `old` that is laid down at the start.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../../testing/backend.ts';
import type { LiveEvents } from '../../../../testing/liveEvents.ts';
import { textVersion } from '../../../shared/rules/text/textVersion.ts';

let backend: TestBackend;
let events: LiveEvents;
/**
 * Reads `backend` at the time of the call, so it works only once beforeAll has run.
 */
const docs = (path = '') => join(backend.dataDir, 'docs', path);

beforeAll(async () => {
  backend = await startBackend({
    prepare(dataDir) {
      // A document of an early release, and a folder that only looks like one.
      mkdirSync(join(dataDir, 'docs', 'folder.md'), { recursive: true });
      writeFileSync(join(dataDir, 'docs', 'old.md'), '# An old one');
    },
  });
  // Listening begins before the first test, so that no event of a test is missed.
  events = await backend.events();
});
afterAll(() => backend[Symbol.asyncDispose]());

/**
 * Merges the HTTP status with the fields of the answer, which must be JSON; attachments are
 * therefore fetched through backend.request instead.
 */
async function call(method: string, path: string, body?: unknown): Promise<Record<string, any>> {
  const response = await backend.request(`/api/docs${path}`, { method, body });
  return { status: response.status, ...((await response.json()) as object) };
}

/**
 * Hands back only the id; a refused creation shows up as undefined and not as an error.
 */
async function create(title: string, fields: object = {}): Promise<string> {
  return (await call('POST', '', { title, ...fields })).id;
}

test('keeps a document through its whole life, and the open page hears of it', async () => {
  // Title and folder are both tidied: outer spaces go, as do those around slashes and the empty
  // parts after them.
  const id = await create(' 周会 ', { folder: 'Meetings / Weekly//' });
  expect(await events.next('doc_created', doc => doc.id === id)).toEqual({
    id,
    title: '周会',
    folder: 'Meetings/Weekly',
  });
  // Without any content, the title becomes the first heading of the text.
  expect(await call('GET', `/${id}`)).toMatchObject({ title: '周会', content: '# 周会' });

  // A folder of null moves the document to the top, which answers and events write as ''. The
  // title now comes from the heading, although 'intro' stands before it.
  expect(await call('PATCH', `/${id}`, { content: 'intro\n# Second\n', folder: null })).toEqual({
    status: 200,
    success: true,
    folder: '',
  });
  expect(await events.next('doc_updated', doc => doc.id === id)).toEqual({ id, folder: '' });
  expect(readFileSync(docs(`${id}/README.md`), 'utf8')).toBe('intro\n# Second\n');
  expect((await call('GET', '/tree')).docs).toContainEqual({ id, title: 'Second', folder: '' });
  expect((await call('GET', '')).docs).toContainEqual({ id, title: 'Second', folder: '' });
  // An unknown id is left out without an error, and asking by ids brings the content along.
  expect((await call('GET', `?ids=gone,${id}`)).docs).toEqual([
    { id, title: 'Second', content: 'intro\n# Second\n', folder: '' },
  ]);

  expect(await call('DELETE', `/${id}`)).toEqual({ status: 200, success: true });
  await events.next('doc_deleted', doc => doc.id === id);
  expect(await call('GET', `/${id}`)).toEqual({ status: 404, error: 'Document not found' });
  expect(existsSync(docs(id))).toBe(false);
});

test('refuses a text that would go over one that its writer has never seen', async () => {
  const id = await create('Shared', { content: 'first' });
  const save = (content: string, seen: string) =>
    call('PATCH', `/${id}`, { content, replaces: textVersion(seen) });
  // This save changes the text, so the next one, which still names 'first' as seen, gets a 409 and
  // leaves 'second' in place.
  expect(await save('second', 'first')).toMatchObject({ success: true });
  expect(await save('third', 'first')).toMatchObject({ status: 409, code: 'DOC_CHANGED' });
  expect(await call('GET', `/${id}`)).toMatchObject({ content: 'second' });
});

test.each([
  ['GBK', 'b1a8bcdba3bac4fabac3a3acbcfbb8bdbcfe', '报价：您好，见附件'],
  ['UTF-16', 'fffea562f74e3a000a00e900', '报价:\né'],
  ['Latin-1', '4772f6df652066fc7220c4d6dc', 'Größe für ÄÖÜ'],
  ['UTF-8 with a mark', 'efbbbf23204f66666572', '# Offer'],
])('reads a document in %s with all its letters, and stores it as UTF-8', async (name, hex, text) => {
  // The name of the case serves as the id, and an id with a space would be refused: 'UTF-8 with a
  // mark' becomes 'UTF-8-with-a-mark'.
  const id = name.replaceAll(' ', '-');
  mkdirSync(docs(id));
  // Written straight to disk, past the API, so that the backend meets the raw bytes.
  writeFileSync(docs(`${id}/README.md`), Buffer.from(hex, 'hex'));
  expect(await call('GET', `/${id}`)).toMatchObject({ content: text });
  // The version is that of the decoded text, as a client would compute it from what it was given,
  // not that of the bytes on disk.
  const change = { content: `${text}!`, replaces: textVersion(text) };
  expect(await call('PATCH', `/${id}`, change)).toMatchObject({ success: true });
  expect(readFileSync(docs(`${id}/README.md`), 'utf8')).toBe(`${text}!`);
});

test('takes over documents of an early release', async () => {
  expect(await call('GET', '/old')).toMatchObject({ title: 'An old one' });
  expect(existsSync(docs('old.md'))).toBe(false);
});

// The third value is the path after tidying. A '..' that is a whole part is refused, while one
// within a name is replaced, so 'x:y/a..b' gives 'x_y/a_b'. The last row asks for a folder that
// the row before it has made, and still succeeds.
test.each([
  ['', 400],
  ['/absolute', 400],
  ['a/../b', 400],
  ['a/./b', 400],
  ['1/2/3/4/5/6', 400],
  ['a/file', 400],
  ['a/assets', 400],
  ['old/inside', 400],
  ['old', 409],
  ['x:y/a..b', 200, 'x_y/a_b'],
  [' a / b//c ', 200, 'a/b/c'],
  ['a/b/c', 200, 'a/b/c'],
])('makes a folder of "%s": %d', async (path, status, made?: string) => {
  const answer = await call('POST', '/folders', { path });
  expect(answer.status).toBe(status);
  // A refusal carries no path, which matches the missing third value.
  expect(answer.path).toBe(made);
  // A new document may not go there either, and here even 'old' gives 400 instead of 409. An empty
  // folder would mean the top level, so '..' is sent in its place.
  if (status !== 200)
    expect(await call('POST', '', { title: 'T', folder: path || '..' })).toMatchObject({ status: 400 });
});

test('moves and deletes folders, and refuses what would lose a document', async () => {
  const id = await create('Plan', { folder: 'Old name' });
  const rename = (from: string, to: string) => call('PATCH', '/folders', { from, to });
  expect(await rename('Old name', 'Old name/in')).toEqual({
    status: 400,
    error: 'Cannot move a folder into itself',
  });
  expect(await rename('nowhere', 'b')).toEqual({ status: 404, error: 'Folder not found' });
  // The target is taken by a document, whose directory bears its id.
  expect(await rename('Old name', 'old')).toEqual({ status: 409, error: 'Target already exists' });
  // The parent 'New' doesn't exist yet and is made on the way.
  expect(await rename('Old name', 'New/name')).toEqual({ status: 200, success: true, path: 'New/name' });
  expect(await events.next('docs_tree_changed', ({ op }) => op === 'rename')).toMatchObject({
    to: 'New/name',
  });
  expect(await call('GET', `/${id}`)).toMatchObject({ folder: 'New/name' });

  // 'New' holds just the folder 'name', hence the one item in the message.
  expect(await call('DELETE', '/folders?path=New')).toEqual({
    status: 400,
    error: '文件夹不为空（还有 1 项），请先移出或删除其中的内容',
  });
  await call('DELETE', `/${id}`);
  // A file that macOS leaves behind doesn't count as content, so the folder can still be deleted.
  writeFileSync(docs('New/name/.DS_Store'), '');
  expect(await call('DELETE', '/folders', { path: 'New/name' })).toEqual({ status: 200, success: true });
});

test('gives each attachment a name of its own', async () => {
  const id = await create('Pictures');
  const upload = async (name: string, content: string, to = id) => {
    const form = new FormData();
    form.append('file', new Blob([content]), name);
    return call('POST', `/${to}/assets`, form);
  };
  const url = `/api/docs/${id}/assets/`;
  expect(await upload('image.png', 'first')).toMatchObject({ filename: 'image.png', url: `${url}image.png` });
  expect(await upload('image.png', 'second')).toMatchObject({ filename: 'image-2.png' });
  expect(await upload('图 (1).svg', '<svg/>')).toMatchObject({ url: `${url}%E5%9B%BE%20(1).svg` });
  // A long name is cut before its ending: of 90 characters 78 remain, and '.txt' is kept.
  expect((await upload(`${'长'.repeat(90)}.txt`, 'text')).filename).toMatch(/^长{78}\.txt$/);
  expect(await upload('lost.png', 'nobody wants it', 'nowhere')).toEqual({
    status: 404,
    error: 'Document not found',
  });

  // The second upload of the same name has left the first file as it was.
  const picture = await backend.request(`${url}image.png`);
  expect(await picture.text()).toBe('first');
  const svg = await backend.request(`${url}%E5%9B%BE%20(1).svg`);
  expect(svg.headers.get('content-type')).toBe('image/svg+xml');
  // An SVG can carry scripts, and this policy has the browser open it without running them.
  expect(svg.headers.get('content-security-policy')).toBe('sandbox');
  // The encoded slash passes as part of one name and becomes '../README.md' only when decoded, so
  // the name itself has to be checked.
  expect(await call('GET', `/${id}/assets/..%2fREADME.md`)).toEqual({
    status: 400,
    error: 'Invalid filename',
  });
  expect(await call('GET', `/${id}/assets/no.png`)).toEqual({ status: 404, error: 'Asset not found' });
  // No upload leaves a temporary file behind, not even the one refused for want of a document.
  expect(readdirSync(join(backend.dataDir, 'uploads'))).toEqual([]);
});

test.each([
  ['GET', '/a%20b', undefined, 'Invalid id'],
  ['GET', '/a..b', undefined, 'Invalid id'],
  ['POST', '', { title: ' ' }, 'Title is required'],
  ['POST', '', { title: 'T', folder: '../out' }, 'Invalid folder'],
  ['PATCH', '/old', { content: 7 }, '"content" must be a text'],
])('refuses %s %s', async (method, path, body, error) => {
  // Compares the whole answer, so a refusal may hold nothing besides its error.
  expect(await call(method, path, body)).toEqual({ status: 400, error });
});
