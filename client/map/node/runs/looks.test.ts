// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { MapRun } from '../../../../server/shared/records/nodeRuns.ts';
import { lookOfRun, shortTime, sizeText } from './looks.ts';
import { previewOf, withPictures } from './previews.ts';

// The badge follows the run and the dot mostly the closeout. A pending closeout turns the dot to
// warn even while the run goes on, and attention turns both bad although the run was completed.
test.each<[MapRun['status'], MapRun['closeoutStatus'], string | undefined, string]>([
  ['running', null, 'badge--accent', 'dot--run'],
  ['running', 'pending', 'badge--accent', 'dot--warn'],
  ['completed', null, 'badge--ok', 'dot--off'],
  ['completed', 'attention', 'badge--bad', 'dot--bad'],
  ['error', 'closed', 'badge--bad', 'dot--off'],
  ['cancelled', null, undefined, 'dot--off'],
])('a run that is %s with a closeout that is %s wears %s and %s', (status, closeoutStatus, badge, dot) => {
  // The text is left out of the comparison, as it depends on the translations.
  expect(lookOfRun({ status, closeoutStatus })).toMatchObject({ badge, dot });
});

test('times and sizes are short', () => {
  const stamp = '2024-03-05 14:07:00';
  // The stamp is in UTC but shown in local time; building the expected text from local parts lets
  // the test pass in every time zone.
  const local = new Date('2024-03-05T14:07:00Z');
  const minutes = String(local.getMinutes()).padStart(2, '0');
  const hours = String(local.getHours()).padStart(2, '0');
  expect(shortTime(stamp)).toBe(`${local.getMonth() + 1}/${local.getDate()} ${hours}:${minutes}`);
  // No stamp gives an empty text, and one that can't be read comes back as it is.
  expect([shortTime(null), shortTime('soon')]).toEqual(['', 'soon']);
  expect([1023, 1536, 1024 * 1024].map(sizeText)).toEqual(['1023B', '1.5KB', '1.0MB']);
});

// Exactly 2 MB still passes and one byte more doesn't. Pictures and unknown kinds are decided
// before the size is looked at, hence their 1e9 bytes.
test.each([
  ['REPORT.MD', 2 * 1024 * 1024, 'markdown'],
  ['report.md', 2 * 1024 * 1024 + 1, 'tooLarge'],
  ['a.b/photo.png', 1e9, 'picture'],
  ['data.csv', 1, 'text'],
  ['data.xlsx', 1e9, 'unknown'],
])('%s of %i bytes is shown as %s', (name, size, kind) => {
  expect(previewOf({ name, size, mtime: '' })).toBe(kind);
});

test('a text finds the pictures that lie beside it', () => {
  const text =
    '![](a%20b.png) ![Sales](../c.png "now") ![](https://x.org/d.png) ![](/e.png) ![](5%.png) [f](f.png)';
  // Paths start from the folder March, so ../c.png becomes c.png. Full addresses, paths from the
  // root, the broken escape in 5%.png and the plain link stay as they were.
  expect(withPictures(text, 'March/report #1.md', name => `<${name}>`)).toBe(
    '![](<March/a b.png>) ![Sales](<c.png> "now") ![](https://x.org/d.png) ![](/e.png) ![](5%.png) [f](f.png)',
  );
});
