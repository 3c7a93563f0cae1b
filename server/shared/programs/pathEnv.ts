import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';

/** Separates the path from what the shell's profile scripts print. */
const SENTINEL = '__VNX_PATH__';
const SHELL_TIMEOUT_MS = 2000;

/** The folders where programs are found by their names. */
export const searchedFolders = (): string[] => (process.env.PATH ?? '').split(delimiter).filter(isAbsolute);

let augmenting: Promise<void> | null = null;

/**
 * Adds the folders of the user's login shell and of common tool managers to the search path: a program
 * started from a desktop icon gets a much shorter one than a terminal. Profile scripts may take a second, so
 * the start goes on meanwhile and waits only before it starts children.
 */
export function augmentPath(): Promise<void> {
  augmenting ??= process.platform === 'win32' ? Promise.resolve() : addFolders();
  return augmenting;
}

async function addFolders(): Promise<void> {
  const candidates = [...(await loginShellPath()), ...commonFolders()];
  const path = (process.env.PATH ?? '').split(':').filter(Boolean);
  for (const candidate of candidates) {
    const folder = candidate.trim();
    if (folder && !path.includes(folder) && isFolder(folder)) path.push(folder);
  }
  process.env.PATH = path.join(':');
}

function loginShellPath(): Promise<string[]> {
  const { promise, resolve } = Promise.withResolvers<string[]>();
  const shell = spawn(process.env.SHELL || '/bin/zsh', ['-lic', `printf '%s%s' '${SENTINEL}' "$PATH"`], {
    stdio: ['ignore', 'pipe', 'ignore'],
    // An interactive shell in our own session would take the terminal away from this process.
    detached: true,
    timeout: SHELL_TIMEOUT_MS,
    killSignal: 'SIGKILL',
  });
  let output = '';
  shell.stdout.setEncoding('utf8').on('data', text => {
    output += text;
  });
  // A program that the profile left running may hold the output open for ever.
  shell.on('exit', () => setTimeout(() => shell.stdout.destroy(), 100));
  shell.on('error', () => resolve([]));
  shell.on('close', code => {
    const start = output.lastIndexOf(SENTINEL);
    resolve(code === 0 && start >= 0 ? output.slice(start + SENTINEL.length).split(':') : []);
  });
  return promise;
}

function commonFolders(): string[] {
  const home = homedir();
  return [
    '/opt/homebrew/bin',
    '/opt/homebrew/sbin',
    '/usr/local/bin',
    '/usr/local/sbin',
    '/opt/local/bin',
    join(home, '.local', 'bin'),
    join(home, '.volta', 'bin'),
    join(home, 'Library', 'pnpm'),
  ];
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
