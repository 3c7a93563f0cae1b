import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { _electron, type ElectronApplication, type Page } from 'playwright-core';
import { waitUntil } from './backend.ts';
import { endAll } from './processes.ts';

const ROOT = join(import.meta.dirname, '..');
/** The machine may be busy with other tests. */
const TIMEOUT_MS = 60_000;

// Another build of Electron can be named in its place.
process.env.ELECTRON_OVERRIDE_DIST_PATH ??= join(import.meta.dirname, 'desktop');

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
  /** A packed application, in place of the one that is built here. */
  program?: string;
  env?: Record<string, string>;
  args?: string[];
  /** The data of an application that has ended, in place of fresh data. */
  dataDir?: string;
  /** Called after the data directory exists and before the application starts. */
  prepare?: (dataDir: string) => void;
}

/** Starts the built desktop application, on fresh data unless it is to go on with what there is. */
export async function startDesktop(options: DesktopOptions = {}): Promise<Desktop> {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), 'vantrel-desktop-'));
  options.prepare?.(dataDir);
  const app = await _electron.launch({ ...describeStart(dataDir, options), timeout: TIMEOUT_MS });
  app.context().setDefaultTimeout(TIMEOUT_MS);
  const child = app.process();
  let printed = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', text => {
      printed += text;
    });
  }
  const findWorkbench = () => app.windows().find(page => page.url().startsWith('http://127.0.0.1:'));
  return {
    app,
    dataDir,
    output: () => printed,
    async workbench() {
      await waitPatiently(findWorkbench);
      return findWorkbench()!;
    },
    [Symbol.asyncDispose]: async () => {
      if (child.exitCode === null && child.signalCode === null) await endAll(child.pid!);
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

/** Waits until the condition holds, however long the application takes. */
export const waitPatiently = (condition: Parameters<typeof waitUntil>[0]) => waitUntil(condition, TIMEOUT_MS);

/** Clicks an entry of the application menu, or of the tray's, by the labels on the way to it. */
export const clickMenu = (app: ElectronApplication, where: 'menu' | 'tray', ...path: string[]) =>
  app.evaluate(
    ({ Menu, Tray }, { where, path }) => {
      const { menu } = (Tray as unknown as { current: { menu: Electron.Menu } }).current;
      let items = (where === 'tray' ? menu : Menu.getApplicationMenu()!).items;
      for (const label of path) {
        const item = items.find(item => item.label === label);
        if (!item) throw new Error(`No "${label}" among ${items.map(({ label }) => label)}`);
        if (item.submenu) items = item.submenu.items;
        else item.click();
      }
    },
    { where, path },
  );

/** Runs the application where it is expected to end by itself; answers its exit code and what it has printed. */
export function runDesktop(dataDir: string): { status: number | null; output: string } {
  const { args, env } = describeStart(dataDir);
  // Outside of Electron, its package names the program.
  const program: string = createRequire(import.meta.url)('electron');
  const { status, output } = spawnSync(program, args, { env, encoding: 'utf8', timeout: TIMEOUT_MS });
  return { status, output: output.join('') };
}

function describeStart(dataDir: string, { program, env = {}, args = [] }: DesktopOptions = {}) {
  return {
    ...(program && { executablePath: program }),
    args: [...(program ? [] : [ROOT]), `--user-data-dir=${join(dataDir, 'shell')}`, '--lang=en-US', ...args],
    env: {
      ...(process.env as Record<string, string>),
      PATH: dirname(process.execPath) + delimiter + process.env.PATH,
      VANTREL_DATA_DIR: dataDir,
      VANTREL_ENV: 'production',
      SHELL: '/bin/false',
      // For the stand-in, where a packed application has nothing else of the project.
      ELECTRON_TOOLS: import.meta.filename,
      ...env,
    },
  };
}
