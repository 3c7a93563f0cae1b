import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';
import { type CompanyServer, MEMBER, startCompanyServer } from '../../../testing/companyServer.ts';
import { zip } from '../../../testing/files.ts';
import { offerTemplates, type ScriptedGallery } from '../../../testing/templates.ts';

let company: CompanyServer;
let gallery: ScriptedGallery;
let backend: TestBackend;

const picture = Buffer.from('a picture');

beforeAll(async () => {
  company = await startCompanyServer();
  backend = await startBackend({
    prepare(dataDir) {
      const doc = join(dataDir, 'docs', 'rules');
      mkdirSync(join(doc, 'assets'), { recursive: true });
      writeFileSync(join(doc, 'README.md'), '# House rules\n\n![](assets/a.png)');
      writeFileSync(join(doc, 'assets', 'a.png'), picture);
    },
  });
});
beforeEach(() => {
  gallery = offerTemplates(company);
});
afterAll(async () => {
  await backend[Symbol.asyncDispose]();
  await company[Symbol.asyncDispose]();
});

async function call(path: string, body?: object): Promise<Record<string, any>> {
  const response = await backend.request(`/api/templates${path}`, { body });
  return { status: response.status, ...((await response.json()) as object) };
}
const doc = (more: object = {}) => ({ id: 'doc/1?', type: 'doc' as const, name: 'Guide', ...more });
const docPath = `/${encodeURIComponent('doc/1?')}`;
const docsHere = () => readdirSync(join(backend.dataDir, 'docs')).length;

test('without a company there is no gallery, which the page knows by a code', async () => {
  const code = 'company_server_not_configured';
  expect(await call('')).toEqual({
    status: 502,
    success: false,
    message: expect.stringContaining('not configured'),
    code,
  });
  expect(await call('/x/import', {})).toMatchObject({ status: 500, success: false, code });
  expect(await call('/x/import-library', {})).toMatchObject({ status: 400, success: false, code });
  expect(await backend.json('/api/apps/remote')).toEqual({ success: true, packages: [] });
  await backend.json('/api/company/member', { body: { ...MEMBER, server_url: company.url } });
});

test('shows what there is, and counts what was imported here', async () => {
  gallery.templates.push(doc(), { id: 'agent-1', type: 'agent', name: 'Ada' });
  expect((await call('')).templates).toHaveLength(2);
  expect((await call('?type=agent')).templates).toMatchObject([{ name: 'Ada' }]);
  expect(await call(docPath)).toMatchObject({ status: 200, template: { name: 'Guide' } });
  expect(await call('/nobody')).toEqual({ status: 404, success: false, message: 'No such template' });

  await call(`${docPath}/import-log`, { template_name: 'Guide', template_type: 'doc' });
  expect((await call('/import-summary')).imports).toEqual({ 'doc/1?': { count: 1 } });
  expect(await call(`${docPath}/import-status`)).toMatchObject({ count: 1 });
});

test.each([
  ['an object', (assets: object[]) => ({ assets })],
  ['a text', (assets: object[]) => JSON.stringify({ assets })],
])('a document arrives with its pictures from %s, and is found at once', async (_name, contentOf) => {
  const data = picture.toString('base64');
  const names = ['a.png', '../b.png', 'c/d.png', '..', ''];
  const content_json = contentOf(names.map(filename => ({ filename, data })));
  gallery.templates.push(doc({ content_md: '# Guide\n\nAsk for oolong.', content_json }));
  const events = await backend.events();
  const { id, ...answer } = await call(`${docPath}/import`, {});
  expect(answer).toEqual({ status: 200, success: true, title: 'Guide' });
  expect(await events.next('doc_created')).toEqual({ id, title: 'Guide', folder: '' });
  const folder = join(backend.dataDir, 'docs', id);
  expect(readFileSync(join(folder, 'README.md'), 'utf8')).toContain('oolong');
  expect(readdirSync(join(folder, 'assets'))).toEqual(['a.png']);
  expect(readFileSync(join(folder, 'assets', 'a.png'))).toEqual(picture);
  await expect.poll(() => backend.output()).toContain(`已索引文档 ${id}`);
});

test('a document without a text begins with its name', async () => {
  gallery.templates.push(doc());
  const { id } = await call(`${docPath}/import`, {});
  expect(readFileSync(join(backend.dataDir, 'docs', id, 'README.md'), 'utf8')).toBe('# Guide\n\n');
});

test('a document goes to the company, and comes back the same', async () => {
  expect(await call('/publish', { docId: 'rules' })).toMatchObject({ status: 201, success: true });
  expect(gallery.templates).toMatchObject([
    {
      type: 'doc',
      name: 'House rules',
      description: 'Published from Vantrel doc: rules',
      content_json: {
        assets: [{ filename: 'a.png', mimeType: 'image/png', data: picture.toString('base64') }],
      },
    },
  ]);
  const { id } = await call('/template-1/import', {});
  const file = (name: string) => readFileSync(join(backend.dataDir, 'docs', name, 'README.md'), 'utf8');
  expect(file(id)).toBe(file('rules'));
  for (const [docId, status, error] of [
    [undefined, 400, 'docId required'],
    ['../config', 400, 'Invalid docId'],
    ['nobody', 404, 'Document not found'],
  ] as const) {
    expect(await call('/publish', { docId })).toEqual({ status, success: false, error });
  }
});

test('a library arrives from the storage of the company, and is refused the second time', async () => {
  gallery.templates.push({ id: 'tea', type: 'library', name: 'Tea' });
  const library = { id: 'lib-tea', name: 'Tea' };
  gallery.packages.tea = await zip({
    'manifest.json': JSON.stringify({ format: 'vantrel-library', version: 1, library }),
    'libraries/lib-tea/raw/a.txt': 'The harvest of oolong',
  });
  const done = { status: 200, success: true, id: 'lib-tea', name: 'Tea', overwritten: false };
  expect(await call('/tea/import-library', {})).toEqual(done);
  // Nothing was found in its file before: it is read now.
  const search = () => backend.json('/api/libraries/lib-tea/search', { body: { query: 'oolong' } });
  await expect.poll(async () => (await search()).entries.length).toBe(1);
  expect(await call('/tea/import-library', {})).toMatchObject({ status: 409, code: 'LIB_EXISTS' });
  expect(await call('/tea/import-library', { conflict: 'overwrite' })).toMatchObject({ overwritten: true });
  expect(await call('/nobody/import-library', {})).toMatchObject({ status: 404, success: false });
  expect(readdirSync(join(backend.dataDir, 'uploads'))).toEqual([]);
});

test('an app of the company is shown like one that the user has chosen', async () => {
  gallery.templates.push({ id: 'prices', type: 'app', name: 'Prices' });
  const app = { id: 'app-prices', title: 'Prices' };
  gallery.packages.prices = await zip({
    'manifest.json': JSON.stringify({ format: 'vantrel-app', formatVersion: 3, app }),
    'job.json': '{}',
  });
  expect(await backend.json('/api/apps/remote')).toMatchObject({
    packages: [{ id: 'prices', name: 'Prices' }],
  });
  const { tmpDir, preview } = await backend.json('/api/apps/remote/prices/import', { body: {} });
  expect(preview).toMatchObject({ app, idConflict: false });
  const choices = { verify: false };
  expect(await backend.json('/api/apps/import/confirm', { body: { tmpDir, choices } })).toMatchObject({
    success: true,
    jobId: 'app-prices',
  });
  expect(await backend.json('/api/apps/remote/nobody/import', { body: {} })).toMatchObject({
    success: false,
  });
});

test.each<[string, ScriptedGallery['script'], object, object]>([
  [
    'a page in place of an answer',
    (_req, res) => res.end('<h1>Log in</h1>'),
    { status: 200, raw: '<h1>Log in</h1>' },
    { status: 400, error: 'Not a document template' },
  ],
  [
    'an error',
    (_req, res) => res.writeHead(503).end('{"success":false,"message":"Busy"}'),
    { status: 503, message: 'Busy' },
    { status: 503, message: 'Busy' },
  ],
  [
    'another address',
    (_req, res) => res.writeHead(302, { Location: '/elsewhere' }).end('{}'),
    { status: 302 },
    { status: 302 },
  ],
  [
    'nothing at all',
    (_req, res) => res.destroy(),
    { status: 502, success: false, code: 'company_server_unreachable' },
    { status: 500, success: false, code: 'company_server_unreachable' },
  ],
])('passes on %s, and makes no document of it', async (_name, script, listed, imported) => {
  gallery.script = script;
  const before = docsHere();
  expect(await call('')).toMatchObject(listed);
  expect(await call('/x/import', {})).toMatchObject(imported);
  expect(docsHere()).toBe(before);
});
