// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { Job } from '../../../server/shared/records/jobs.ts';
import { newInput, publishDraft, publishFields, sharesKey } from './draft.ts';

// Inputs go through publishDraft, get three additions and come back through publishFields, which
// is given the same job because the icon is read from there.
test('a save keeps what the form does not show, and leaves out what has no key', () => {
  const stored = {
    key: 'kind',
    label: 'Kind',
    type: 'select',
    required: true,
    options: ['x', 'y, z'],
    default: 'x',
  };
  const job = { title: 'Report', appMeta: { icon: '📰', inputs: [stored] } } as unknown as Job;
  const draft = publishDraft(job);
  // One stored option holds a comma, so the text looks like three options. The stored list is
  // handed to readOptions too, and the result has two again.
  expect(draft.inputs[0]?.options).toBe('x, y, z');
  // The first has its key trimmed and used as label, the second loses its options because it is a
  // text, the third is dropped.
  draft.inputs.push(
    { ...newInput(), key: ' a ', type: 'select', options: 'a, b，c、d,,' },
    { ...newInput(), key: 'b', label: 'B', options: 'left over' },
    { ...newInput(), key: ' ', label: 'No key' },
  );
  expect(publishFields(draft, job)).toEqual({
    title: 'Report',
    icon: '📰',
    tagline: '',
    themeColor: '',
    buttonText: '',
    inputs: [
      stored,
      { key: 'a', label: 'a', type: 'select', required: false, options: ['a', 'b', 'c', 'd'] },
      { key: 'b', label: 'B', type: 'text', required: false },
    ],
  });
});

test('two inputs can not have one key', () => {
  const inputs = (...keys: string[]) => keys.map(key => ({ ...newInput(), key }));
  // Keys are compared trimmed, and empty ones don't count.
  expect([inputs('a', ' a '), inputs('a', 'b', '', '')].map(sharesKey)).toEqual([true, false]);
});
