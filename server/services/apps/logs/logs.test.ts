/*
 * Runs the log writer, the queries and the error normalizer against real files. Each log test
 * takes a random app id, so its folder starts empty and files can be counted exactly. Lines go in
 * through `createWriter` and come back through `query` or `attempts`; some checks look at the
 * files themselves. The last tests need no files and feed awkward values to `normalizeError`.
 */
import { randomUUID } from 'node:crypto';
import { appendFileSync, readdirSync, readFileSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { waitUntil } from '../../../../testing/backend.ts';
import { OWNER_ONLY } from '../../../../testing/unixTest.ts';
import { setLocale } from '../../../i18n/index.ts';
import { initDb } from '../../../models/db.ts';
import { endSlowDisk } from '../disk/index.ts';
import { dataDir } from '../files/folders.ts';
import { attempts, createWriter, normalizeError, query } from './index.ts';

// The expected texts below are Chinese, so the locale must be set before a writer or the
// normalizer translates anything.
beforeAll(() => {
  initDb();
  setLocale('zh-CN');
});
afterAll(endSlowDisk);

const textsOf = async (appId: string, wanted = {}) =>
  (await query(appId, wanted)).entries.map(({ text }) => text);
const folderOf = (appId: string, componentId = 'web') => join(dataDir(appId), 'logs', componentId);

test('lines are kept whole, in whatever pieces they come', async () => {
  const appId = randomUUID();
  const writer = createWriter({ appId, componentId: 'a/b', runId: 'run' });
  // Each of the two Chinese characters takes three bytes, so the cut after byte 4 splits the
  // second one. The reader must hold its first byte until the next chunk.
  const [first, second] = [Buffer.from('天气\r\n\nnext'), Buffer.from(`${'x'.repeat(9000)}\n`)];
  writer.append('stdout', first.subarray(0, 4));
  writer.append('stdout', first.subarray(4));
  writer.append('stderr', second);
  // Four lines: `next` has no line break and is written by `finish`, after the stderr line, and
  // the note about the ending follows. The empty line isn't counted.
  expect(writer.finish({ signal: 'SIGTERM' })).toBe(4);
  // Output after `finish` is ignored, so the entries below stay at four.
  writer.append('stdout', first);
  const { entries } = await query(appId, {});
  expect(entries.map(({ stream, text }) => [stream, text.length > 9 ? text.length : text])).toEqual([
    ['stdout', '天气'],
    ['stderr', 4000],
    ['stdout', 'next'],
    ['host', 13],
  ]);
  expect(entries.at(-1)).toMatchObject({
    text: '进程退出（SIGTERM）',
    componentId: 'a/b',
    seq: 4,
    terminal: true,
    signal: 'SIGTERM',
  });
  // The folder has the slash replaced, while the records keep `a/b`. The file name holds run,
  // attempt and segment.
  const [file = ''] = readdirSync(folderOf(appId, 'a_b'));
  expect([file, statSync(join(folderOf(appId, 'a_b'), file)).mode & 0o777]).toEqual([
    'run-1.1.jsonl',
    OWNER_ONLY,
  ]);
});

test('a program that prints without end fills no disk', async () => {
  const appId = randomUUID();
  const writer = createWriter({ appId, componentId: 'web', runId: 'run' });
  // Without a line break the output is cut into pieces of 4000 characters. Ten MiB exceed the
  // limit of 8 MiB for one attempt.
  for (let count = 0; count < 10; count++) writer.append('stdout', Buffer.alloc(1024 * 1024, 'x'));
  writer.finish({ code: 0 });
  const sizes = readdirSync(folderOf(appId)).map(name => statSync(join(folderOf(appId), name)).size);
  // A line isn't split between files, so four files stay a little below 8 MiB together and the
  // remaining lines open a fifth.
  expect(sizes.length).toBe(5);
  expect(Math.max(...sizes)).toBeLessThanOrEqual(2 * 1024 * 1024);
  expect(await textsOf(appId, { limit: 2 })).toEqual([
    '本次运行日志已达到 8MB 上限，后续输出已省略',
    '进程退出（code 0）',
  ]);
});

test('pages of the log fit together, across programs and starts', async () => {
  const appId = randomUUID();
  // The web program keeps one run id and counts its attempts; the job gets a new run id for each
  // start. Both must count as separate starts.
  for (let attempt = 1; attempt <= 6; attempt++) {
    const writer = createWriter({ appId, componentId: 'web', runId: 'run', attempt });
    const other = createWriter({ appId, componentId: 'job', runId: `run-${attempt}` });
    for (let line = 1; line <= 3; line++) {
      writer.append('stdout', Buffer.from(`web ${attempt}.${line}\n`));
      other.append('stderr', Buffer.from(`job ${attempt}.${line}\n`));
    }
    for (const each of [writer, other]) each.finish({ code: 0 });
    // Starts lie further apart than these.
    for (const name of readdirSync(folderOf(appId))) {
      if (name.startsWith(`run-${attempt}.`)) utimesSync(join(folderOf(appId), name), attempt, attempt);
    }
    // Timestamps have whole milliseconds. Waiting for the clock to move puts the lines of the next
    // start strictly later.
    const written = Date.now();
    await waitUntil(() => Date.now() > written);
  }
  // Such a broken line must neither be counted nor make the query fail.
  appendFileSync(join(folderOf(appId), 'run-6.1.jsonl'), '{"half of a li');
  // Of each program the newest five starts are kept.
  expect(
    (await attempts(appId, 'web')).map(({ attempt, lastSeq, terminal }) => [attempt, lastSeq, terminal]),
  ).toHaveLength(5);

  const all = await query(appId, { limit: 5000 });
  // Two programs, five kept starts, and three printed lines plus the ending for each: 40.
  expect(all.entries).toHaveLength(2 * 5 * 4);
  const times = all.entries.map(({ timestamp }) => timestamp);
  expect(times).toEqual(times.toSorted());
  const paged = [];
  // Pages of 7 from the oldest line on: five full ones and a last one of 5, which is no longer
  // truncated.
  for (let after = 0; ; ) {
    const page = await query(appId, { after, limit: 7, tail: false });
    paged.push(...page.entries);
    after = page.nextCursor;
    if (!page.truncated) break;
  }
  expect(paged).toEqual(all.entries);
  expect((await query(appId, { limit: 3 })).entries).toEqual(all.entries.slice(-3));
  expect(await textsOf(appId, { componentId: 'web', attempt: 4, stream: 'stdout' })).toEqual([
    'web 4.1',
    'web 4.2',
    'web 4.3',
  ]);
  // A cursor beyond the 40 lines is handed back as it came, not lowered to the total.
  expect(await query(appId, { after: 100 })).toEqual({ entries: [], nextCursor: 100, truncated: false });
  await expect(query(appId, { componentId: '..' })).rejects.toThrow('非法日志组件或运行 ID');
  expect(readFileSync(join(folderOf(appId), 'run-6.1.jsonl'), 'utf8')).toContain('"web 6.1"');
});

const entangled: Record<string, unknown> = {
  list: Array.from({ length: 50 }, (_, i) => i),
  deep: { a: { b: { c: { d: 1 } } } },
};
// The cycle can't be written in the literal, as the object doesn't exist yet.
entangled.self = entangled;

// Each row holds failure, text, code and details; the last two have defaults. The long text has
// 4000 characters and is cut to 2000.
test.each<[unknown, string, string?, unknown?]>([
  [null, 'null'],
  [undefined, '未知运行错误'],
  ['', '未知运行错误'],
  [5, '5'],
  [new TypeError(), 'TypeError'],
  [{ error: { code: 'NOT_FOUND', message: 'x' } }, 'x', 'NOT_FOUND'],
  [Object.assign(new Error('spawn'), { code: 'ENOENT' }), 'spawn', 'ENOENT'],
  ['long'.repeat(1000), 'long'.repeat(500)],
  [{ code: 7 }, '{"code":7}', '7', { code: 7 }],
])('the failure %j can be read', (failure, error, code = 'RUNTIME_ERROR', details = undefined) => {
  const errorDetail = { code, message: error, retryable: false, ...(details !== undefined && { details }) };
  expect(normalizeError(failure)).toEqual({ error, errorDetail });
});

test('details are kept within bounds', () => {
  const { errorDetail } = normalizeError(new Error('x'), {
    details: entangled,
    attempt: 0,
    componentId: 'web',
    retryable: true,
  });
  // The details have depth 0, `deep` 1, `a` 2, `b` 3, so `c` at depth 4 is truncated.
  expect(errorDetail).toMatchObject({
    attempt: 0,
    componentId: 'web',
    retryable: true,
    details: { self: '[circular]', deep: { a: { b: { c: '[truncated]' } } } },
  });
  expect((errorDetail.details as { list: number[] }).list).toHaveLength(20);
});
