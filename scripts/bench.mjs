// Runs all measurements, or those whose names are given; each prints its figures beside a bare baseline.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { findOrInstallBrowser } from './lib/browser.mjs';
import { build } from './lib/build.mjs';
import { fail, root, run, setUp } from './lib/setup.mjs';

const wanted = process.argv.slice(2);
const all = readdirSync(join(root, 'bench'))
  .filter(file => file.endsWith('.bench.ts'))
  .map(file => file.replace('.bench.ts', ''));
/**
 * Checked before the setup, so that a mistyped name ends at once instead of after a build.
 */
const unknown = wanted.filter(name => !all.includes(name));
if (unknown.length > 0) fail(`There is no measurement "${unknown[0]}", but ${all.join(', ')}.`);
const names = wanted.length > 0 ? wanted : all;
// Called without options, `build` renews only what is stale, the backend that BACKEND names
// included.
await setUp(build);
const failed = [];
for (const name of names) {
  console.log(`\n${name}`);
  const result = await run('node', ['--expose-gc', `bench/${name}.bench.ts`], {
    env: { CHROMIUM: findOrInstallBrowser(), BACKEND: join(root, 'build', 'server.js') },
  });
  // A failure is only noted here, so that the remaining measurements still run; the exit code
  // tells of it at the end.
  if (!result.ok) failed.push(name);
}
if (failed.length > 0) fail(`\nFailed: ${failed.join(', ')}`);
