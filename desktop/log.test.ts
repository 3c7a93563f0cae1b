/*
 * Checks what rotateLogIfNeeded leaves in a data folder, with real files instead of mocks. Each
 * case lists files by age and size, which are made in a fresh temporary folder. The rotation then
 * runs once, and the names still there are compared with the expected ones.
 */
import { mkdtempSync, readdirSync, rmSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { rotateLogIfNeeded } from './log.ts';

const HOUR_MS = 3_600_000;
const MAX_BYTES = 10 * 1024 * 1024;
const hoursAgo = (hours: number) => new Date(Date.now() - hours * HOUR_MS);
/**
 * The date is that of UTC, and 25 hours ago falls on an earlier one at whatever hour the test
 * runs.
 */
const dated = (hours: number) => `server.log.${hoursAgo(hours).toISOString().slice(0, 10)}`;

test.each<[string, Record<string, { hours: number; bytes?: number }>, string[]]>([
  ['keeps a full log', { 'server.log': { hours: 0, bytes: MAX_BYTES } }, ['server.log']],
  ['moves a larger one', { 'server.log': { hours: 0, bytes: MAX_BYTES + 1 } }, [dated(0)]],
  [
    'finds a free name for that of another day',
    { 'server.log': { hours: 25 }, [dated(25)]: { hours: 25 }, [`${dated(25)}.1`]: { hours: 25 } },
    [dated(25), `${dated(25)}.1`, `${dated(25)}.2`],
  ],
  [
    'removes logs after three days, and nothing else',
    {
      'server.log': { hours: 0 },
      'server.log.2020-01-01': { hours: 71 },
      'server.log.2020-01-01.1': { hours: 73 },
      'server.log.txt': { hours: 99 },
    },
    ['server.log', 'server.log.2020-01-01', 'server.log.txt'],
  ],
  ['removes none without a new one', { [dated(99)]: { hours: 99 } }, [dated(99)]],
])('%s', (_, files, left) => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-log-'));
  for (const [name, { hours, bytes = 1 }] of Object.entries(files)) {
    const file = join(folder, name);
    writeFileSync(file, '');
    truncateSync(file, bytes);
    // Comes last, since writing and resizing set the time anew. Age doesn't follow the name: of
    // the two files from 2020-01-01, that of 71 hours stays and that of 73 goes.
    utimesSync(file, hoursAgo(hours), hoursAgo(hours));
  }
  rotateLogIfNeeded(folder);
  expect(readdirSync(folder)).toEqual(left);
  rmSync(folder, { recursive: true });
});
