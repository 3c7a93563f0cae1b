import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect } from 'vitest';
import { unixTest } from '../../../testing/unixTest.ts';

/** Starts a child that ends by itself, one that doesn't, and one with a child of its own. */
const PARENT = `
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { endWithBackend } from '${join(import.meta.dirname, 'childProcess.ts')}';

const short = spawn('true');
endWithBackend(short);
await once(short, 'exit');
endWithBackend(spawn('sleep', ['60'], { stdio: 'inherit' }));
const script = 'sleep 60 & echo started; wait';
const group = spawn('sh', ['-c', script], { stdio: ['inherit', 'pipe', 'inherit'], detached: true });
endWithBackend(group, { group: true });
console.log(String(await once(group.stdout, 'data')).trim());
process.stdin.once('data', () => process.exit());
`;

unixTest.each(['killed', 'ended'])(
  'children end with the process that started them when it is %s',
  async end => {
    const parent = spawn(process.execPath, ['--input-type=module-typescript', '--eval', PARENT]);
    expect(String(await once(parent.stdout, 'data'))).toBe('started\n');
    if (end === 'killed') parent.kill('SIGKILL');
    else parent.stdin.end('exit');
    // All of them share its output, so it closes with the last of them.
    await once(parent, 'close');
  },
);
