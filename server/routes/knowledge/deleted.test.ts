import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../../testing/backend.ts';

const WORD = 'tulipbulb';

const filesWithWord = ({ dataDir }: TestBackend): string[] =>
  readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes(WORD))
    .map(({ name }) => name);

test('no word of a deleted document or library is left in any file, also after a kill', async () => {
  await using backend = await startBackend();
  const { json, dataDir } = backend;
  const doc = await json('/api/docs', {
    body: { title: 'Notes', content: `The ${WORD} text. `.repeat(200) },
  });
  const library = await json('/api/libraries', { body: { name: `About ${WORD}` } });
  const form = new FormData();
  form.append('file', new File([`All of ${WORD}. `.repeat(200)], `${WORD}.txt`));
  await json(`/api/libraries/${library.id}/upload`, { body: form });
  expect(await json(`/api/libraries/${library.id}/auto-index`, { body: {} })).toMatchObject({ indexed: 1 });
  expect(filesWithWord(backend)).toContain('vectors.db-wal');
  await json(`/api/docs/${doc.id}`, { method: 'DELETE' });
  await json(`/api/libraries/${library.id}`, { method: 'DELETE' });
  await backend.stop('SIGKILL');

  await using next = await startBackend({ dataDir });
  await next.stop();
  expect(filesWithWord(next)).toEqual([]);
});
