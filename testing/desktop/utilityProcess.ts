import { fork as forkNode } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { join } from 'node:path';

interface Options {
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  stdio?: 'pipe' | 'inherit' | 'ignore';
}

/** A Node process with a message port. It ends by itself, or when somebody ends it, but not with the application. */
function fork(script: string, args: string[] = [], { env, cwd, stdio = 'inherit' }: Options = {}) {
  const child = forkNode(script, args, {
    cwd,
    env: { ...(env ?? process.env), ELECTRON_PROGRAM: process.execPath },
    execPath: process.argv0,
    execArgv: ['--import', join(import.meta.dirname, 'childPort.ts')],
    stdio: ['ignore', stdio, stdio, 'ipc'],
    serialization: 'advanced',
  });
  const handle = Object.assign(new EventEmitter(), {
    pid: undefined as number | undefined,
    stdout: child.stdout,
    stderr: child.stderr,
    postMessage: (message: object) => void (child.connected && child.send(message, () => {})),
    kill: () => child.kill(),
  });
  child.on('message', message => handle.emit('message', message));
  child.on('spawn', () => {
    handle.pid = child.pid;
    handle.emit('spawn');
  });
  child.on('exit', code => {
    handle.pid = undefined;
    handle.emit('exit', code ?? 9);
  });
  return handle;
}

export const utilityProcess = { fork };
