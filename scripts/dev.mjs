// The backend and the page, both reloading when a file changes.
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pageScripts } from './lib/build.mjs';
import { root, setUp } from './lib/setup.mjs';

await setUp();
const env = {
  VANTREL_DATA_DIR: join(homedir(), '.vantrel'),
  // Halves the time of a restart.
  NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'compiled'),
  ...process.env,
};
// Vite as a script, because Windows starts tools by their names in a shell only.
const vite = 'node_modules/vite/bin/vite.js';
const programs = [
  ['--watch', 'server/main.ts'],
  [vite, '--config', 'vite.config.ts'],
  // What the pages of mini apps load is always built.
  ...pageScripts.map(name => [
    vite,
    'build',
    '--watch',
    '--config',
    'vite.appPages.config.ts',
    '--mode',
    name,
  ]),
];
const children = programs.map(args => spawn('node', args, { cwd: root, stdio: 'inherit', env }));
const stop = () => {
  for (const child of children) child.kill();
};
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, stop);
for (const child of children) child.on('exit', stop);
