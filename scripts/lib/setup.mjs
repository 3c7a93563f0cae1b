// Runs on any Node, also an old one: it brings the right Node and the libraries.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { oneAtATime } from './oneAtATime.mjs';

export const root = fileURLToPath(new URL('../..', import.meta.url));
const binaries = join(root, 'node_modules', '.bin');

/** Brings the libraries and does what else comes before all other work; commands started at once take turns. */
export async function setUp(work = async () => {}) {
  try {
    await oneAtATime(join(root, '.setting-up'), () => {
      install();
      return work();
    });
  } catch (error) {
    explainClosed(error, `The folder of the program, ${root},`);
    throw error;
  }
}

/** Ends with a sentence when nothing can be written there; `place` names the folder. */
export function explainClosed(error, place) {
  if (error.code === 'ENOSPC') fail('The disk is full. Free some space and start again.');
  if (error.syscall && ['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST', 'ENOENT'].includes(error.code)) {
    fail(`${place} can't be written to (${error.message}). Look at its rights.`);
  }
}

const lock = () => JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')).packages;

/** Installs from the lock when something is missing, and makes sure that there is a Node 24 to run with. */
function install() {
  if (!isInstalled()) {
    console.log('Installing libraries. The first time this takes a minute or two…');
    // npm leaves out what the Node that runs it is too old for, and an old npm more than that.
    const isReady = majorOf('node') >= 24 && majorOf('npm') >= 11;
    const borrowed = isReady ? undefined : borrowPrograms();
    const isDone = runNpm(['ci', '--ignore-scripts'], borrowed);
    if (borrowed) rmSync(borrowed.folder, { recursive: true, force: true });
    if (!isDone) fail('The libraries could not be installed; npm says why above.');
  }
  process.env.PATH = binaries + delimiter + process.env.PATH;
  if (!(majorOf('node') >= 24)) refuseNode();
}

/** NaN when there is no such program. */
function majorOf(program) {
  const { stdout } = runCommand(program, ['-v'], { encoding: 'utf8' });
  return Number.parseInt(String(stdout).replace('v', ''), 10);
}

/** Windows starts commands such as npm in its shell only; no argument here holds a blank, or any of its signs. */
const runCommand = (program, args, options) =>
  process.platform === 'win32'
    ? spawnSync([program, ...args].join(' '), { ...options, shell: true })
    : spawnSync(program, args, options);

const refuseNode = () => fail(`Vantrel needs Node 24 or newer, and this is Node ${majorOf('node')}.`);

/** The project's own Node and an npm for it, in a folder that the installation doesn't clear. */
function borrowPrograms() {
  const name = `node-${process.platform}-${process.arch}`;
  const entry = lock()[`node_modules/${name}`];
  if (!entry) refuseNode();
  const folder = join(root, '.setting-up-node');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  // A package of its own, or npm would take the project's.
  writeFileSync(join(folder, 'package.json'), '{}');
  if (!runNpm(['install', '--prefix', folder, '--ignore-scripts', `${name}@${entry.version}`, 'npm@11'])) {
    fail('Node 24 could not be fetched; npm says why above.');
  }
  return { folder, programs: join(folder, 'node_modules', '.bin') };
}

function runNpm(args, { programs } = {}) {
  const path = [programs, process.env.PATH].filter(Boolean).join(delimiter);
  const { status } = runCommand('npm', [...args, '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    // Its progress and its errors, but not its summary.
    stdio: ['inherit', 'ignore', 'inherit'],
    env: { ...process.env, PATH: path },
  });
  return status === 0;
}

/** Compares the lock with npm's own record of what lies in node_modules. */
function isInstalled() {
  const record = join(root, 'node_modules', '.package-lock.json');
  if (!existsSync(record)) return false;
  const installed = JSON.parse(readFileSync(record, 'utf8')).packages;
  return Object.entries(lock()).every(
    ([path, entry]) => path === '' || !isMeantForHere(entry) || installed[path]?.version === entry.version,
  );
}

/** What is optional exists once for each system, and only one of them is needed. */
function isMeantForHere({ optional, os, cpu, libc }) {
  if (!optional) return true;
  const fits = (list, own) => !list || [list].flat().includes(own);
  return (
    fits(os, process.platform) && fits(cpu, process.arch) && (!libc || !isLinux || fits(libc, findLibc()))
  );
}

const isLinux = process.platform === 'linux';

/** Node's report takes a while, and there are many libraries to ask about. */
let ownLibc;
function findLibc() {
  ownLibc ??= process.report?.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl';
  return ownLibc;
}

export function fail(message) {
  console.error(message);
  process.exit(1);
}

/** The project's own tools as scripts: Windows starts them by their names in a shell only, which parts arguments at blanks. */
const tools = {
  biome: '@biomejs/biome/bin/biome',
  'electron-builder': 'electron-builder/cli.js',
  vite: 'vite/bin/vite.js',
  vitest: 'vitest/vitest.mjs',
  'vue-tsc': 'vue-tsc/bin/vue-tsc.js',
};

/** Runs Node, or one of the tools, to its end; answers whether it succeeded. */
export function run(command, args, { env = {}, capture = false } = {}) {
  const script = tools[command];
  return new Promise(resolve => {
    const child = spawn('node', script ? [join(root, 'node_modules', script), ...args] : args, {
      cwd: root,
      stdio: capture ? ['ignore', 'pipe', 'pipe'] : 'inherit',
      env: { ...process.env, ...env },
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
