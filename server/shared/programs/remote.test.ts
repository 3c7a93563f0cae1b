/*
 * Starts a real worker thread from a program in a data URL and checks that a thrown string reaches
 * the caller as an Error.
 */
import { Worker } from 'node:worker_threads';
import { expect, test } from 'vitest';
import { runElsewhere } from './remote.ts';

test('tells what went wrong elsewhere, also when a library throws a mere text', async () => {
  // A data URL has no folder for relative imports, so the program needs the absolute address.
  const remote = JSON.stringify(new URL('./remote.ts', import.meta.url));
  const program = `import { answerCalls } from ${remote}; answerCalls({ read: () => { throw 'no language data' } })`;
  const { functions, end } = runElsewhere<{ read: () => string }>(
    () => new Worker(new URL(`data:text/javascript,${encodeURIComponent(program)}`)),
  );
  await expect(functions.read()).rejects.toThrow('no language data');
  // Without `idleMs` the worker stays until it is ended.
  await end();
});
