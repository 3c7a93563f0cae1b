/*
 * Checks who gets the lock of a data directory, with real processes as rivals, since both process
 * ids and the gate's database lock belong to the operating system. The tests write the lock file
 * by hand to stage a crash or a reused id, then ask `acquireLock` for its verdict. They share one
 * lock file and one gate, so a test that gets the lock has to release it for the next.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { waitUntil } from '../../testing/backend.ts';
import { DATA_DIR } from '../config.ts';
import { acquireLock, isHeld, releaseLock } from './instanceLock.ts';
import { readElapsed } from './processAge.ts';

const LOCK_FILE = join(DATA_DIR, '.server.lock');

/** Asks for the lock in the same millisecond as the others, and lives until they have their answers. */
const CONTENDER = `
const { acquireLock } = await import('${join(import.meta.dirname, 'instanceLock.ts')}');
process.stdout.write('r');
process.stdin.once('data', time => {
  while (Date.now() < Number(time));
  process.stdout.write(String(acquireLock()));
  process.stdin.once('end', () => process.exit());
});`;

// The first text is a process id with no process behind it. The other two parse as NaN, which
// fails the `pid > 0` in `isAlive`.
test.each(['2147483000', 'no number', ''])('takes over a stale lock ("%s")', stale => {
  writeFileSync(LOCK_FILE, stale);
  expect(acquireLock()).toBe(true);
  expect(readFileSync(LOCK_FILE, 'utf8')).toBe(String(process.pid));
  releaseLock();
  expect(existsSync(LOCK_FILE)).toBe(false);
});

test('needs no sound gate file', () => {
  // SQLite refuses such a file as no database; `closeGate` then deletes it and tries once more
  // with a fresh one.
  writeFileSync(`${LOCK_FILE}.gate`, 'noise that is no database, '.repeat(50));
  expect(acquireLock()).toBe(true);
  releaseLock();
});

test('a live process keeps the lock that it may have written, and no other does', async () => {
  // The parent is alive and began before this file was written, so it could be the lock's author.
  writeFileSync(LOCK_FILE, String(process.ppid));
  expect(acquireLock()).toBe(false);
  // The id has gone to a program that was started later.
  const later = spawn(process.execPath, ['--eval', 'setTimeout(() => {}, 60_000)']);
  writeFileSync(LOCK_FILE, String(later.pid));
  // The child is about 0 s old and the lock now 3600 s: 0 + 2 < 3600, so the child can't have
  // written it.
  utimesSync(LOCK_FILE, new Date(), new Date(Date.now() - 3_600_000));
  expect(acquireLock()).toBe(true);
  releaseLock();
  later.kill();
});

test('a running backend keeps its lock, whatever the clock says', async () => {
  const holder = spawn(process.execPath, ['--input-type=module', '--eval', CONTENDER]);
  const next = () =>
    new Promise<string>(resolve => holder.stdout.once('data', data => resolve(String(data))));
  await next();
  // Listens before it writes: output that arrives while nobody listens would be lost. The time 0
  // has long passed, so the holder asks at once.
  const answer = next();
  holder.stdin.write('0');
  expect(await answer).toBe('true');
  // Dated to 1970, the lock seems far older than its holder, and `isOfOther` would take it for
  // stale. Only the closed gate still protects it.
  utimesSync(LOCK_FILE, 0, 0);
  expect([acquireLock(), isHeld()]).toEqual([false, true]);
  holder.kill('SIGKILL');
  // After SIGKILL no exit handler runs: the lock file stays behind, while the system frees the
  // gate.
  await once(holder, 'exit');
  // `isHeld` has to come first. Once this process has the gate itself, a second connection would
  // find it closed and answer true.
  expect([isHeld(), acquireLock()]).toEqual([false, true]);
  releaseLock();
});

// The second row is ((1 * 24 + 2) * 60 + 3) * 60 + 4 = 93,784. A text that doesn't match gives
// NaN, which `ageOfProcess` turns into null.
test.each([
  ['03:04', 184],
  ['1-02:03:04', 93_784],
  ['', Number.NaN],
])('reads how long a process has run ("%s")', (text, seconds) => {
  expect(readElapsed(text)).toBe(seconds);
});

test.runIf(process.platform === 'linux')(
  'takes over from a killed process that nobody has buried',
  async () => {
    // The shell becomes a program that never asks how its child ended. Until then, the child goes on.
    const child = 'until grep -q sleep /proc/$$/comm; do sleep 0.01; done';
    // `$$` is the main shell's id even within the background job, so the loop ends only when
    // `exec` has turned that shell into `sleep`.
    const parent = spawn('sh', ['-c', `${child} & echo $!; exec sleep 30`]);
    const pid = await new Promise<string>(resolve =>
      parent.stdout.once('data', data => resolve(String(data))),
    );
    const state = () => readFileSync(`/proc/${pid.trim()}/status`, 'utf8');
    await waitUntil(() => state().includes('zombie'));
    // The id still answers signal 0, so it is `isZombie` that makes the lock stale. The line break
    // from `echo` does no harm, as `parseInt` stops there.
    writeFileSync(LOCK_FILE, pid);
    expect(acquireLock()).toBe(true);
    releaseLock();
    parent.kill();
  },
);

test('of many that find a lock stale one gets it', async () => {
  writeFileSync(LOCK_FILE, '2147483000');
  const contenders = Array.from({ length: 6 }, () =>
    spawn(process.execPath, ['--input-type=module', '--eval', CONTENDER]),
  );
  const next = (child: (typeof contenders)[number]) =>
    new Promise<string>(resolve => child.stdout.once('data', data => resolve(String(data))));
  // Every contender has loaded its modules and listens once its "r" has come. The listeners for
  // the answers follow before any time is sent.
  await Promise.all(contenders.map(next));
  const answers = contenders.map(next);
  // 20 ms ahead, so that all have received the time and spin when it comes.
  const time = String(Date.now() + 20);
  for (const { stdin } of contenders) stdin.write(time);
  const winners = (await Promise.all(answers)).filter(answer => answer === 'true');
  // Not before all answers are in: a winner that ended sooner would release the lock, and a second
  // one could get it.
  for (const { stdin } of contenders) stdin.end();
  expect(winners).toHaveLength(1);
});
