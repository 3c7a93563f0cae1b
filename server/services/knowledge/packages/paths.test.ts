/*
 * Checks both directions of translating file paths, from the data directory to the package and
 * back, where null stands for a file outside the wanted part of the library.
 */
import { expect, test } from 'vitest';
import { packagePath, restorePath } from './paths.ts';

test.each([
  ['libraries/tea/raw/批次/a.pdf', 'raw/批次/a.pdf'],
  ['libraries/other/raw/a.pdf', null],
  ['libraries/tea/extracted/a', null],
  ['libraries/tea/raw/../../other/raw/a.pdf', null],
  ['/etc/passwd', null],
  ['', null],
])('the file %s is in its package as %s', (stored, packaged) => {
  expect(packagePath('tea', stored, 'raw')).toBe(packaged);
});

// Whole paths from other computers are cut after `libraries/tea`; a leading slash, a `..` segment
// or a value that is no string gives null.
test.each([
  ['raw/批次/a.pdf', 'libraries/tea/raw/批次/a.pdf'],
  ['/home/me/.vantrel/libraries/tea/raw/a.pdf', 'libraries/tea/raw/a.pdf'],
  ['C:\\data\\libraries\\tea\\raw\\a.pdf', 'libraries/tea/raw/a.pdf'],
  ['/data/libraries/other/raw/a.pdf', null],
  ['/data/libraries/tea/raw/../../other/a.pdf', null],
  ['raw/../a.pdf', null],
  ['/raw/a.pdf', null],
  ['extracted/a.pdf', null],
  [7, null],
])('the file %s of a package is here as %s', (packaged, stored) => {
  expect(restorePath('tea', packaged, 'raw')).toBe(stored);
});
