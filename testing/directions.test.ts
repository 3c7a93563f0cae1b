/*
 * Checks the rules about which folder may import from which, first on the project itself, then on
 * small made-up trees. Each row of the table gives a name, a piece of the expected advice and the
 * files to write; the test lays them out in a temporary folder and runs the same finder on it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { findWrongDirections } from './directions.ts';

// The parent folder of this one must give no findings at all.
test('imports go the way that ARCHITECTURE.md shows', () => {
  expect(findWrongDirections(join(import.meta.dirname, '..'))).toEqual([]);
});

let root = '';
// Runs after a failed case too, so no tree is left behind.
afterEach(() => rmSync(root, { recursive: true, force: true }));

test.each<[string, string, Record<string, string>]>([
  ['up a floor', 'floor above', { 'server/runtime/a.ts': `import type { A } from '../services/a.ts';` }],
  [
    'behind a front door',
    'let it offer more',
    {
      'server/services/chat/index.ts': `export { send } from './send.ts';`,
      'server/routes/a.ts': `import {\n  send,\n} from '../services/chat/send.ts';`,
    },
  ],
  ['into another screen', 'client/shared alone', { 'client/chat/A.vue': `import B from '../team/B.vue';` }],
  [
    'into the backend',
    'over HTTP',
    { 'client/shared/a.ts': `import type { A } from '../../server/config.ts';` },
  ],
  ['into the shell', 'parentPort', { 'server/a.ts': `import { b } from '../desktop/b.ts';` }],
  ['out of the rules', 'hand in', { 'server/shared/rules/a.ts': `import { join } from 'node:path';` }],
  [
    'in a circle',
    'server/models/a.ts → server/models/b.ts → … is a circle',
    {
      'server/models/a.ts': `import { b } from './b.ts';`,
      'server/models/b.ts': `export * from './a.ts';\nimport './c.ts';`,
      'server/models/c.ts': `import type { a } from './a.ts';\nconst later = () => import('./a.ts');`,
    },
  ],
])('finds an import that goes %s', (_, advice, files) => {
  root = mkdtempSync(join(tmpdir(), 'vantrel-directions-'));
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), `${text}\n`);
  }
  // Exactly one finding is allowed: in the circle case c.ts also leads back to a.ts, yet a single
  // report is expected.
  expect(findWrongDirections(root)).toEqual([expect.stringContaining(advice)]);
});
