/*
 * Bundles the program's parts with Vite, skipping those that are up to date. Each target names one
 * result file, whose time is compared with the newest time among its sources; the stale ones are
 * then built in parallel. Vite comes from node_modules, so the libraries must be installed before
 * `build` is called.
 */
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fail, root, run } from './setup.mjs';

/** Where the backend looks for the model gateway. */
const platform = process.platform === 'win32' ? 'win' : process.arch === 'arm64' ? 'arm64' : 'x64';
export const gatewayFolder = `litellm-dist/${platform}/vantrel-litellm`;

/** What the pages of mini apps load: plain scripts, of which one run builds one. */
export const pageScripts = ['vnxapp-sdk', 'vnxapp-runtime/composed'];

/**
 * The lock file counts as a source, so that changed library versions lead to a new build too.
 */
const targets = [
  {
    name: 'the page',
    result: 'client/dist/index.html',
    sources: ['client', 'server/shared', 'vite.config.ts', 'package-lock.json'],
    config: 'vite.config.ts',
  },
  {
    name: 'the backend',
    result: 'build/server.js',
    sources: ['server', 'vite.node.config.ts', 'package-lock.json'],
    config: 'vite.node.config.ts',
  },
  ...pageScripts.map(script => ({
    name: 'the pages of mini apps',
    result: `build/public/${script}.js`,
    sources: ['server/public', 'server/shared', 'vite.appPages.config.ts', 'package-lock.json'],
    config: 'vite.appPages.config.ts',
    options: ['--mode', script],
  })),
  {
    name: 'the desktop shell',
    result: 'build/desktop/main.cjs',
    sources: ['desktop', 'server', 'scripts/lib', 'vite.desktop.config.ts', 'package-lock.json'],
    config: 'vite.desktop.config.ts',
  },
  {
    name: 'the model gateway',
    result: `${gatewayFolder}/gateway.cjs`,
    sources: ['gateway', 'server', 'vite.gateway.config.ts', 'package-lock.json'],
    config: 'vite.gateway.config.ts',
    options: ['--outDir', gatewayFolder],
  },
];

/** Builds what is older than its sources; `all` builds everything. */
export async function build({ all = false } = {}) {
  const stale = targets.filter(target => all || isStale(target));
  // This must come before the runs below, which write into the same folder. The desktop shell and
  // the pages' scripts are spared, as they may be up to date and then wouldn't be built again.
  if (stale.some(target => target.result === 'build/server.js')) removeOldPrograms();
  if (stale.length > 0) console.log('Building…');
  const results = await Promise.all(
    stale.map(async target => {
      const args = ['build', '--config', target.config, '--logLevel', 'warn', ...(target.options ?? [])];
      return { target, ...(await run('vite', args, { capture: true })) };
    }),
  );
  // `run` resolves on failure too, so all builds have ended by now, and the first failed one in
  // the order of `targets` ends the process.
  for (const { target, ok, output } of results) {
    // Warnings are for those who build, not for those who start.
    if (output.trim() && (all || !ok)) console.log(output.trim());
    if (!ok) fail(`Building ${target.name} failed.`);
  }
}

function isStale({ result, sources }) {
  // A missing result counts as time 0, so any existing source makes it stale. With a result from
  // 500 and sources from 300 and 700, 700 > 500 means a build.
  const built = statSync(join(root, result), { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return sources.some(source => newest(join(root, source)) > built);
}

function newest(path) {
  const stats = statSync(path, { throwIfNoEntry: false });
  if (!stats) return 0;
  if (!stats.isDirectory()) return stats.mtimeMs;
  // Starts from the folder's own time, which also changes when a file in it is added or deleted.
  // Skipping `dist` keeps the page's output, inside `client`, from counting as its source.
  return readdirSync(path)
    .filter(name => name !== 'dist' && name !== 'db' && name !== 'node_modules')
    .reduce((latest, name) => Math.max(latest, newest(join(path, name))), stats.mtimeMs);
}

/** The backend's folder also holds the desktop shell and what pages load, and may hold a database. */
function removeOldPrograms() {
  const folder = join(root, 'build');
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    if (!['db', 'desktop', 'public'].includes(name)) rmSync(join(folder, name), { recursive: true });
  }
}
