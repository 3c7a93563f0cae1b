import { execFileSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** Separates the path from what the shell's profile scripts print. */
const SENTINEL = '__VNX_PATH__';
const SHELL_TIMEOUT_MS = 2000;

let augmented = false;

/**
 * Adds the folders of the user's login shell and of common tool managers to the search path: a program
 * started from a desktop icon gets a much shorter one than a terminal.
 */
export function augmentPath(): void {
  if (augmented || process.platform === 'win32') return;
  augmented = true;
  const path = (process.env.PATH ?? '').split(':').filter(Boolean);
  for (const candidate of [...loginShellPath(), ...commonFolders()]) {
    const folder = candidate.trim();
    if (folder && !path.includes(folder) && isFolder(folder)) path.push(folder);
  }
  process.env.PATH = path.join(':');
}

function loginShellPath(): string[] {
  try {
    const output = execFileSync(
      process.env.SHELL || '/bin/zsh',
      ['-lic', `printf '%s%s' '${SENTINEL}' "$PATH"`],
      {
        encoding: 'utf8',
        timeout: SHELL_TIMEOUT_MS,
        killSignal: 'SIGKILL',
        stdio: ['ignore', 'pipe', 'ignore'],
      },
    );
    const start = output.lastIndexOf(SENTINEL);
    return start < 0 ? [] : output.slice(start + SENTINEL.length).split(':');
  } catch {
    return [];
  }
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
