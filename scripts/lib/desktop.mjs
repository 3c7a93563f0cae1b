import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fail, root, run } from './setup.mjs';

const electron = join(root, 'node_modules', 'electron');

/** npm brings Electron without its program, which only those need who start the desktop application. */
export async function fetchElectron() {
  if (process.env.ELECTRON_OVERRIDE_DIST_PATH || existsSync(join(electron, 'path.txt'))) return;
  console.log("Fetching Electron's program. This happens once and takes a minute or two…");
  const { ok, output } = await run('node', [join(electron, 'install.js')], { capture: true });
  const [reason] = output.trim().split('\n');
  if (!ok)
    fail(`Electron's program could not be fetched (${reason}); until it can, "npm start" opens a browser.`);
}

/** Runs the application; this process lives as long as that. */
export function openDesktop() {
  console.log('Starting… Vantrel stays in the tray until you quit it there, or press Ctrl-C here.');
  const application = spawn('node', [join(electron, 'cli.js'), root], {
    stdio: ['ignore', 'ignore', 'pipe'],
    env: { ...process.env, VANTREL_ENV: 'production' },
    // Ctrl-C would reach its backend too, which then ends before the page has saved what is being typed.
    detached: process.platform !== 'win32',
  });
  let lastWords = '';
  application.stderr.on('data', text => {
    lastWords = (lastWords + text).slice(-2000);
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => application.kill());
  application.on('close', code => {
    if (code !== 0) console.error(`Vantrel has ended. It said last:\n\n${lastWords.trim()}`);
    process.exit(code ?? 1);
  });
}
