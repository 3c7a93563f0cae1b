/*
 * Checks that the id of a release follows from its content, that definitions with doubled or
 * malformed keys are refused, and how versions are compared. The tables of cases give the expected
 * answer next to the input; in both, null has a meaning of its own.
 */
import { expect, test } from 'vitest';
import { assertShellRelease, createShellRelease, versionAtLeast } from './index.ts';

const shell = { shellId: 'local:b1', version: '1.0.0', definition: { guide: 'Read this', tables: [] } };

test('names a release by all that is in it', () => {
  const release = createShellRelease(shell);
  const reordered = { definition: { tables: [], guide: 'Read this' }, version: '1.0.0', shellId: 'local:b1' };
  // Neither the order of the members nor an id that is passed in has any influence on the result.
  expect(createShellRelease({ ...reordered, releaseId: 'other' })).toEqual(release);
  expect(createShellRelease({ ...shell, minimumClientVersion: '2.0.0' }).releaseId).not.toBe(
    release.releaseId,
  );
  expect(assertShellRelease(release)).toBe(release);
  // Even a member the protocol doesn't name is part of the hash, so adding one breaks the id.
  expect(() => assertShellRelease({ ...release, createdBy: 'ann' })).toThrow('SHELL_HASH_MISMATCH');
});

/**
 * Makes a pipeline that holds a node `review`. Two of them in one business therefore clash over
 * the node, though their own keys differ.
 */
const node = (key: string) => ({ key, nodes: [{ key: 'review' }] });

// A code means refusal, null means the definition is accepted. The same key may return under
// another parent, as `main` does in two businesses.
test.each<[string | null, Record<string, unknown>]>([
  ['DUPLICATE_LOGICAL_KEY', { businesses: [{ key: 'b', pipelines: [node('p1'), node('p2')] }] }],
  ['DUPLICATE_LOGICAL_KEY', { tables: [{ key: 't', fields: [{ key: 'title' }, { key: 'title' }] }] }],
  ['INVALID_LOGICAL_KEY', { views: [{ key: '-x' }] }],
  [
    null,
    {
      businesses: [
        { key: 'a', pipelines: [{ key: 'main' }] },
        { key: 'b', pipelines: [{ key: 'main' }] },
      ],
    },
  ],
  [
    null,
    {
      tables: [
        { key: 't', fields: [{ key: 'title' }] },
        { key: 'u', fields: [{ key: 'title' }] },
      ],
    },
  ],
  [null, { verification: { key: '-x' } }],
])('answers with %s to the keys of %j', (code, definition) => {
  const make = () => createShellRelease({ ...shell, definition });
  if (code) expect(make).toThrow(code);
  else expect(make).not.toThrow();
});

// Parts are compared as numbers, so 10 is more than 9, and a suffix such as `-beta` doesn't make a
// version lower. The answer is null, not false, when either side isn't a full version.
test.each([
  ['1.10.0', '1.9.9', true],
  ['1.2.3-beta', '1.2.3', true],
  ['1.2.3', '1.2.4', false],
  ['1.2', '1.0.0', null],
  ['1.0.0', 'v1.0.0', null],
  ['1.0.0', null, null],
])('%s is at least %s: %s', (actual, required, answer) => {
  expect(versionAtLeast(actual, required)).toBe(answer);
});
