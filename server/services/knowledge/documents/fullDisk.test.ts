import { expect, test, vi } from 'vitest';
import { initDb } from '../../../models/db.ts';
import { createDoc, getDocTree } from './index.ts';

vi.mock('node:fs', async load => ({
  ...(await load<object>()),
  writeFileSync() {
    throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  },
}));

test('a document for which the disk has no room leaves nothing behind', async () => {
  initDb();
  expect(() => createDoc({ title: 'Tents' })).toThrow('no space');
  expect(await getDocTree()).toEqual({ folders: [], docs: [] });
});
