// Runs on any Node, also an old one: it brings the right Node and the libraries.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { oneAtATime } from './oneAtATime.mjs';

export const root = fileURLToPath(new URL('../..', import.meta.url));
const binaries = join(root, 'node_modules', '.bin');

/** Brings the libraries and does what else comes before all other work; commands started at once take turns. */
export function setUp(work = async () => {}) {
  return oneAtATime(join(root, '.setting-up'), () => {
    install();
    return work();
  });
}

/** Installs from the lock when something is missing, and makes sure that there is a Node 24 to run with. */
function install() {
  if (!isInstalled()) {
    console.log('Installing libraries…');
    const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
    const { status } = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
      cwd: root,
      stdio: 'inherit',
      shell: process.platform === 'win32',
    });
    if (status !== 0) fail('The libraries could not be installed; npm says why above.');
  }
  process.env.PATH = binaries + delimiter + process.env.PATH;
  const { stdout } = spawnSync('node', ['-v'], { encoding: 'utf8' });
  if (!(Number.parseInt(String(stdout).slice(1), 10) >= 24)) {
    fail(`Vantrel needs Node 24 or newer, and this is Node ${String(stdout).trim()}.`);
  }
}

/** Compares the lock with npm's own record of what lies in node_modules. */
function isInstalled() {
  const record = join(root, 'node_modules', '.package-lock.json');
  if (!existsSync(record)) return false;
  const installed = JSON.parse(readFileSync(record, 'utf8')).packages;
  const wanted = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')).packages;
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => path === '' || optional || installed[path]?.version === version,
  );
}

export function fail(message) {
  console.error(message);
  process.exit(1);
}

/** Runs a command of the project's own tools to its end; answers whether it succeeded. */
export function run(command, args, { env = {}, capture = false } = {}) {
  return new Promise(resolve => {
    const child = spawn(command, args, {
      cwd: root,
      stdio: capture ? ['ignore', 'pipe', 'pipe'] : 'inherit',
      env: { ...process.env, ...env },
      shell: process.platform === 'win32',
    });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', text => {
        output += text;
      });
    }
    child.on('error', error => resolve({ ok: false, output: error.message }));
    child.on('close', code => resolve({ ok: code === 0, output }));
  });
}
