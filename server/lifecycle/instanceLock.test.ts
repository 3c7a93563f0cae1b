import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { DATA_DIR } from '../config.ts';

/** Asks for the lock in the same millisecond as the others, and lives until they have their answers. */
const CONTENDER = `
const { acquireLock } = await import('${join(import.meta.dirname, 'instanceLock.ts')}');
process.stdout.write('r');
process.stdin.once('data', time => {
  while (Date.now() < Number(time));
  process.stdout.write(String(acquireLock()));
  process.stdin.once('end', () => process.exit());
});`;

test.each(['2147483000', 'no number', ''])(
  'of many that find the lock stale ("%s") one gets it',
  async stale => {
    writeFileSync(join(DATA_DIR, '.server.lock'), stale);
    const contenders = Array.from({ length: 8 }, () =>
      spawn(process.execPath, ['--input-type=module', '--eval', CONTENDER]),
    );
    const next = (child: (typeof contenders)[number]) =>
      new Promise<string>(resolve => child.stdout.once('data', data => resolve(String(data))));
    await Promise.all(contenders.map(next));
    const answers = contenders.map(next);
    const time = String(Date.now() + 20);
    for (const { stdin } of contenders) stdin.write(time);
    const winners = (await Promise.all(answers)).filter(answer => answer === 'true');
    for (const { stdin } of contenders) stdin.end();
    expect(winners).toHaveLength(1);
  },
);
