/*
 * Checks the renaming of folders on a simulated disk that doesn't tell upper from lower case.
 */
import { expect, test, vi } from 'vitest';
import { initDb } from '../../../models/db.ts';
import { createDoc, createFolder, getDocTree, moveFolder } from './index.ts';

// Vitest lifts this call above the imports, so the helper has to be loaded inside the factory.
vi.mock('node:fs', async load => {
  const { caseless } = await import('../../../../testing/caselessDisk.ts');
  return caseless(await load<object>());
});

test('a folder is renamed by upper and lower case alone, but never to the name of another', async () => {
  initDb();
  createDoc({ title: 'Ridge', folder: 'tents' });
  createFolder('stoves');
  moveFolder({ from: 'tents', to: 'Tents' });
  expect((await getDocTree()).folders).toMatchObject([
    { name: 'stoves' },
    { name: 'Tents', docs: [{ title: 'Ridge' }] },
  ]);
  // Differs from the existing 'stoves' by case alone, which is the same folder on such a disk.
  expect(() => moveFolder({ from: 'Tents', to: 'Stoves' })).toThrow('Target already exists');
});
