/*
 * Checks that an early failure of the source rejects the writing with that same error and leaves
 * the folder empty.
 */
import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { writeWhole } from './wholeFile.ts';

test('a stream that breaks off before the file is open fails the writing alone, and leaves nothing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'whole-file-'));
  const pieces = new PassThrough();
  pieces.write('half');
  const writing = writeWhole(join(folder, 'file'), pieces);
  // `writeWhole` is still waiting for the file to open here, so the error comes before the
  // pipeline has started.
  pieces.destroy(new Error('The line is cut'));
  await expect(writing).rejects.toThrow('The line is cut');
  expect(readdirSync(folder)).toEqual([]);
});
