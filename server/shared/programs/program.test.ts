import { readFileSync } from 'node:fs';
import { expect, vi } from 'vitest';
import { waitUntil } from '../../../testing/backend.ts';
import { unixTest } from '../../../testing/unixTest.ts';
import { startProgram, untilReady } from './program.ts';

const shell = (script: string, options = {}) =>
  startProgram('sh', ['-c', script], { keep: ['stdout', 'stderr'], ...options });
const isGone = (pid: string) => () => {
  try {
    return readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return true;
  }
};

unixTest.each([
  ['ends when nobody speaks to it', 'cat; echo bye', { code: 0, signal: null }, 'bye'],
  [
    'ends when it is asked to',
    'trap "echo bye; exit 3" TERM; sleep 60 & wait',
    { code: 3, signal: null },
    'bye',
  ],
  [
    'does not want to end',
    'trap "" TERM; echo no; while :; do sleep 1; done',
    { code: null, signal: 'SIGKILL' },
    'no',
  ],
])('stops a program that %s, with all that it has started', async (_kind, script, end, words) => {
  const program = shell(`sleep 60 & echo $!; ${script}`);
  await waitUntil(() => program.lastWords());
  const [descendant = ''] = (await program.lastWords()).split('\n');
  await program.stop();
  expect(await program.ended).toEqual(end);
  expect(await program.lastWords()).toBe(`${descendant}\n${words}`);
  await waitUntil(isGone(descendant));
});

unixTest('tells a program that is ready from one that has ended or takes too long', async () => {
  const never = async () => false;
  expect(await untilReady(shell('exit 1'), never, 20_000)).toBe('ended');
  const program = shell('sleep 60');
  expect(await untilReady(program, never, 50)).toBe('timed out');
  expect(await untilReady(program, async () => true, 50)).toBe('ready');
  program.kill();

  const missing = startProgram('no-such-program', []);
  expect(await Promise.all([missing.ended, missing.closed])).toMatchObject(Array(2).fill({ code: 'ENOENT' }));
});

unixTest("keeps the backend's keys from programs, and memory from those that print without end", async () => {
  vi.stubEnv('MORLITH_API_KEY', 'secret');
  const program = shell('head -c 50000000 /dev/zero | tr "\\0" x; echo; echo "key: $MORLITH_API_KEY"');
  await program.closed;
  expect((await program.lastWords()).replace(/^x+\n/, '')).toBe('key: ');
  vi.unstubAllEnvs();
});
