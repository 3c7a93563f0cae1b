// Starts the workbench from a fresh clone: installs, builds what is stale, starts the backend, opens the page.
import { spawn } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { build } from './lib/build.mjs';
import { root, setUp } from './lib/setup.mjs';

setUp();
await build();

const dataDir = process.env.VANTREL_DATA_DIR || join(homedir(), '.vantrel');
const portFile = join(dataDir.replace(/^~(?=\/)/, homedir()), '.server-port');
const before = readPort();
const alreadyOpen = before && (await answers(before));
if (alreadyOpen) {
  open(before);
} else {
  rmSync(portFile, { force: true });
  const backend = spawn('node', [join(root, 'build', 'server.js')], {
    stdio: 'inherit',
    env: { ...process.env, VANTREL_DATA_DIR: dataDir, VANTREL_ENV: 'production' },
  });
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => backend.kill(signal));
  backend.on('exit', code => process.exit(code ?? 1));
  let port = null;
  while (!port) {
    await sleep(50);
    port = readPort();
  }
  open(port);
}

function readPort() {
  try {
    return readFileSync(portFile, 'utf8').trim();
  } catch {
    return null;
  }
}

async function answers(port) {
  try {
    return (await fetch(`http://127.0.0.1:${port}/health`)).ok;
  } catch {
    return false;
  }
}

function open(port) {
  const address = `http://127.0.0.1:${port}/`;
  console.log(`\nVantrel is open at ${address}\n`);
  const hasDisplay =
    process.platform === 'win32' ||
    process.platform === 'darwin' ||
    process.env.DISPLAY ||
    process.env.WAYLAND_DISPLAY;
  if (!hasDisplay) return;
  const [program, ...args] = {
    win32: ['explorer', address],
    darwin: ['open', address],
  }[process.platform] ?? ['xdg-open', address];
  spawn(program, args, { stdio: 'ignore', detached: true })
    .on('error', () => console.log('Open the address above in a browser.'))
    .unref();
}
