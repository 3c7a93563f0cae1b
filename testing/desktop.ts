import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { _electron, type ElectronApplication, type Page } from 'playwright-core';
import { waitUntil } from './backend.ts';

const ROOT = join(import.meta.dirname, '..');
const START_TIMEOUT_MS = 50_000;

export interface Desktop {
  app: ElectronApplication;
  dataDir: string;
  /** All that it has printed so far, the backend too. */
  output: () => string;
  /** Waits for the page of the main window. */
  workbench: () => Promise<Page>;
  [Symbol.asyncDispose]: () => Promise<void>;
}

interface DesktopOptions {
  /** An existing data directory, for a second start; by default a fresh one. */
  dataDir?: string;
  env?: Record<string, string>;
  args?: string[];
  /** Called after the data directory exists and before the application starts. */
  prepare?: (dataDir: string) => void;
}

/** Starts the built desktop application, on the stand-in for Electron's program unless another one is named. */
export async function startDesktop(options: DesktopOptions = {}): Promise<Desktop> {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), 'vantrel-desktop-'));
  options.prepare?.(dataDir);
  process.env.ELECTRON_OVERRIDE_DIST_PATH ??= join(import.meta.dirname, 'desktop');
  const app = await _electron.launch({
    args: [ROOT, `--user-data-dir=${join(dataDir, 'shell')}`, '--lang=en-US', ...(options.args ?? [])],
    env: {
      ...(process.env as Record<string, string>),
      PATH: dirname(process.execPath) + delimiter + process.env.PATH,
      VANTREL_DATA_DIR: dataDir,
      VANTREL_ENV: 'production',
      SHELL: '/bin/false',
      ...options.env,
    },
  });
  const child = app.process();
  let printed = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', text => {
      printed += text;
    });
  }
  const findWorkbench = () => app.windows().find(page => page.url().startsWith('http://localhost:'));
  return {
    app,
    dataDir,
    output: () => printed,
    async workbench() {
      await waitUntil(findWorkbench, START_TIMEOUT_MS);
      return findWorkbench()!;
    },
    [Symbol.asyncDispose]: async () => {
      if (child.exitCode === null && child.signalCode === null) {
        const ended = once(child, 'exit');
        child.kill('SIGKILL');
        await ended;
      }
      if (!options.dataDir) rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
