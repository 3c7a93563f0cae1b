/*
 * Checks how a message becomes the user event that the model reads, and how that event is put at
 * the end of a history without standing there twice. The tests use real files and a real database,
 * as sizes come from the disk and the names of uploads from a table.
 */
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { initDb } from '../../../models/db.ts';
import { keepFileName } from '../../../models/uploadedFiles.ts';
import type { NewSessionEvent } from '../../../runtime/session/types.ts';
import { userEvent, withUserEvent } from './userEvent.ts';

test('names the pictures that can be read, and those that are too large as files', () => {
  initDb();
  const folder = join(process.env.VANTREL_DATA_DIR!, 'pictures');
  // A folder can have a picture's name; it is found on the disk but is no file, so it is left out.
  mkdirSync(join(folder, 'folder.png'), { recursive: true });
  writeFileSync(join(folder, 'photo.JPG'), 'photo');
  writeFileSync(join(folder, 'large.png'), '');
  // Makes the file one byte longer than 10 MiB without writing its content.
  truncateSync(join(folder, 'large.png'), 10 * 1024 * 1024 + 1);
  const imagePaths = ['photo.JPG', 'large.png', 'folder.png', 'missing.png'].map(name => join(folder, name));
  const [path, large] = imagePaths;
  expect(userEvent({ content: 'Look', imagePaths })).toMatchObject({
    content: `Look [已上传文件: ${large}]`,
    images: [{ path, bytes: 5 }],
  });
});

test('tells what uploaded files are called, also where the history ends with the message', () => {
  initDb();
  // A name is kept for the first file alone, so the second mention below stays as it was.
  keepFileName('uploads/17-1.csv', 'prices.csv');
  const content = 'Sum up [已上传文件: /data/uploads/17-1.csv] [已上传文件: C:\\data\\uploads\\17-2.csv]';
  const current = userEvent({ content });
  expect(current).toMatchObject({
    content:
      'Sum up [已上传文件: /data/uploads/17-1.csv]（prices.csv） [已上传文件: C:\\data\\uploads\\17-2.csv]',
  });
  // Neither event has an id, so the contents are compared. The second already holds the upload's
  // name, which must not be added again for the two to match.
  for (const known of [{ type: 'user/message', content } as const, current]) {
    expect(withUserEvent([known], current)).toEqual([current]);
  }
});

// An id in the last event decides by itself; the words count only where it has none.
test.each<[string, Partial<NewSessionEvent>, number]>([
  ['the history ends with it', { content: 'Hi' }, 1],
  ['it is stored already', { content: 'Hi', eventId: 'new' }, 1],
  ['the user says the same again', { content: 'Hi', eventId: 'old' }, 2],
  ['something else came before', { content: 'Ho' }, 2],
])('adds the current message once when %s', (_case, last, count) => {
  const current: NewSessionEvent = { type: 'user/message', content: 'Hi', eventId: 'new', images: ['data:'] };
  const events = withUserEvent([{ type: 'user/message', ...last } as NewSessionEvent], current);
  expect(events).toHaveLength(count);
  expect(events.at(-1)).toEqual(current);
});
