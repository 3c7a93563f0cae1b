import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { get } from 'node:http';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { lastLines, openLog } from './serverLog.mjs';
import { explainClosed, root } from './setup.mjs';

const folder = path => resolve(path.replace(/^~(?=\/)/, homedir()));
const { VANTREL_DATA_DIR = '', VANTREL_ENTERPRISE_CONFIG = '' } = process.env;
const dataDir = folder(VANTREL_DATA_DIR || '~/.vantrel');

/** Opens the workbench that runs, or gets one ready and starts it; then this process lives as long as that. */
export async function openWorkbench(getReady) {
  if (await openRunning()) return;
  await getReady();
  // Another start may have come first meanwhile.
  if (!(await openRunning())) await start();
}

async function openRunning() {
  const port = await findRunning();
  if (port) {
    open(port, 'already open');
    console.log('It closes where it was started.\n');
  }
  return port !== null;
}

/** Opens the page as soon as the backend listens. */
async function start() {
  console.log('Starting…');
  const log = openDataLog();
  const backend = spawn('node', [join(root, 'build', 'server.js')], {
    stdio: ['ignore', log.file, log.file],
    // Files that an agent names without a folder go there, and not between those of the program.
    cwd: existsSync(homedir()) ? homedir() : root,
    env: {
      // Not every system tells its language in the environment.
      VANTREL_LOCALE: Intl.DateTimeFormat().resolvedOptions().locale,
      ...process.env,
      VANTREL_DATA_DIR: dataDir,
      VANTREL_ENTERPRISE_CONFIG: VANTREL_ENTERPRISE_CONFIG && folder(VANTREL_ENTERPRISE_CONFIG),
      VANTREL_ENV: 'production',
    },
  });
  let isClosing = false;
  for (const signal of ['SIGINT', 'SIGTERM']) {
    process.on(signal, () => {
      isClosing = true;
      // There, Ctrl-C reaches the backend by itself, and this would cut it off in the middle of its end.
      if (process.platform !== 'win32') backend.kill(signal);
    });
  }
  backend.on('exit', code => {
    if (isClosing) console.log('\nVantrel is closed.');
    else
      console.error(
        `\nVantrel has ended. Its log, ${log.path}, says last:\n\n${reasonIn(lastLines(log.path, 10))}`,
      );
    process.exit(code ?? 1);
  });
  for (;;) {
    await sleep(50);
    const port = await findRunning();
    if (!port) continue;
    open(port, 'open');
    console.log(`Press Ctrl-C here to close it. Its data and its log are in ${dataDir}\n`);
    return;
  }
}

/** A sentence for the user, if there is one, without what stands around it. */
const reasonIn = lines => /^\[Startup\].* failed: .+$/m.exec(lines)?.[0] ?? lines;

function openDataLog() {
  try {
    return openLog(dataDir);
  } catch (error) {
    explainClosed(error, `The data folder, ${dataDir},`);
    throw error;
  }
}

/** The port of a backend that works in the data directory; null when none answers. */
async function findRunning() {
  try {
    const noted = readFileSync(join(dataDir, '.server-port'), 'utf8');
    return 'ready' in JSON.parse(await read(`http://127.0.0.1:${noted}/health/startup`)) ? noted : null;
  } catch {
    return null;
  }
}

/** An older Node, which may run this, has no `fetch`. */
function read(address) {
  return new Promise((resolve, reject) => {
    const request = get(address, { timeout: 2000 }, answer => {
      let text = '';
      answer.setEncoding('utf8').on('data', part => {
        text += part;
      });
      answer.on('end', () => resolve(text)).on('error', reject);
    });
    request.on('timeout', () => request.destroy(new Error('No answer'))).on('error', reject);
  });
}

function open(port, state) {
  const address = `http://127.0.0.1:${port}/`;
  console.log(`\nVantrel is ${state} at ${address}\n`);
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
