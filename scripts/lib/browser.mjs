import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fail } from './setup.mjs';

/** The first knows no windows, which tests don't need: it starts, and opens a page, in half the time. */
const packages = ['chromium-headless-shell', 'chromium'];
const names = [...packages, 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

/** The path of a Chromium for the browser tests; Debian's is installed where that is allowed. */
export function findOrInstallBrowser() {
  const found = process.env.CHROMIUM || find();
  if (found) return found;
  if (process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0) {
    console.log('Installing Chromium for the browser tests…');
    const options = {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    };
    spawnSync('apt-get', ['update'], options);
    for (const name of packages) {
      spawnSync('apt-get', ['install', '-y', '--no-install-recommends', name, 'fonts-noto-cjk'], options);
      const installed = find();
      if (installed) return installed;
    }
  }
  return fail(
    'The browser tests need Chromium: install it (Debian: apt install chromium-headless-shell fonts-noto-cjk), or name its path in CHROMIUM.',
  );
}

function find() {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return folders.flatMap(folder => names.map(name => join(folder, name))).find(path => existsSync(path));
}
