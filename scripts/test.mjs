// Everything that must hold before a change lands: lint, types, tests and the page in a real browser.
import { join } from 'node:path';
import { findOrInstallBrowser } from './lib/browser.mjs';
import { build } from './lib/build.mjs';
import { root, run, setUp } from './lib/setup.mjs';

const only = process.argv.slice(2);
const needsBrowser = only.length === 0 || only.some(path => path.includes('e2e'));
const browser = needsBrowser ? findOrInstallBrowser() : '';
await setUp(build);

// TypeScript 7 is the faster one, but vue-tsc builds on the programming interface that only version 6 has.
const checks = [
  ['Lint', 'biome', ['check', '--error-on-warnings', '.']],
  ['Types of the programs', 'node', ['node_modules/typescript-7/bin/tsc', '-p', '.']],
  ['Types of the page', 'vue-tsc', ['-p', 'client']],
];
const running = checks.map(async ([name, command, args]) => ({
  name,
  ...(await run(command, args, { capture: true })),
}));
const env = { CHROMIUM: browser, BACKEND: join(root, 'build', 'server.js') };
const tests = await run('vitest', ['run', ...only], { env });

const failed = (await Promise.all(running)).filter(result => !result.ok);
for (const { name, output } of failed) console.error(`\n${name}:\n${output}`);
const names = [...failed.map(result => result.name), ...(tests.ok ? [] : ['Tests'])];
if (names.length > 0) console.error(`\nFailed: ${names.join(', ')}`);
process.exit(names.length > 0 ? 1 : 0);
