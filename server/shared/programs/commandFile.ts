import type { SpawnOptions } from 'node:child_process';
import { resolve } from 'node:path';
import { findCommand } from './findExecutable.ts';

/** The shell of Windows reads what it is to run from this variable. */
const VARIABLE = 'VANTREL_COMMAND';

/** What `spawn` is called with. */
interface Start {
  command: string;
  args: string[];
  options: SpawnOptions;
}

/** Windows starts command files, as most launchers such as `npx` are, only through its shell. */
export function startOnWindows(start: Start): Start {
  const { command, options } = start;
  const own = resolve(String(options.cwd ?? ''), command);
  const file = findCommand(command, options.env?.PATH) ?? findCommand(own);
  return file && !/\.(exe|com)$/i.test(file) ? throughShell(file, start) : start;
}

/**
 * The shell has signs of its own. It looks for variables in what it is given, and not again in what they hold; there, it
 * takes all that is between quotes as it is.
 */
export function throughShell(file: string, { args, options }: Start): Start {
  const words = [file, ...args];
  if (words.some(word => /[\r\n]/.test(word))) {
    throw new Error(`Windows can't start ${file} with an argument that holds a line break`);
  }
  const env = { ...options.env, [VARIABLE]: words.map(quote).join(' ') };
  return { command: `%${VARIABLE}%`, args: [], options: { ...options, env, shell: true } };
}

/**
 * A quote is written twice, so that the shell never takes what follows for the outside; backslashes count double before
 * one. Some command files compare their arguments, and expect no quotes around plain words.
 */
function quote(word: string): string {
  if (/^[\w./:\\@+-]+$/.test(word)) return word;
  return `"${word.replace(/(\\*)("|$)/g, (_all, slashes, end) => slashes + slashes + end + end)}"`;
}
