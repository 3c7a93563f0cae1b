import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { parentPort, Worker } from 'node:worker_threads';
import { messageOf } from '../messageOf.ts';

/** The same functions, called from another thread or process: the answers come later. */
export type Remote<Functions> = {
  [Name in keyof Functions]: Functions[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

/** A thread or process that does what it is called for. */
type Helper = Worker | ChildProcess;

interface Call {
  id: number;
  name: string;
  args: unknown[];
}

type Answer = { id: number; result?: unknown; error?: { message: string; code?: string } };

/** The code of errors that come from no function, but from the end of the thread or process. */
export const HELPER_ENDED = 'HELPER_ENDED';

interface OpenCall {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

interface RemoteOptions {
  /** Ends the helper when nobody has called it for so long; by default it stays. */
  idleMs?: number;
}

/**
 * Functions that run in a thread or a process of their own. It is started at the first call; if it ends by itself, the
 * open calls fail and the next one starts it again.
 */
export function runElsewhere<Functions>(start: () => Helper, { idleMs }: RemoteOptions = {}) {
  let helper: Helper | null = null;
  let calls = new Map<number, OpenCall>();
  let lastId = 0;
  let idle: NodeJS.Timeout | undefined;

  /** Parts from the helper: a later call gets a new one. */
  const leave = (reason: Error) => {
    const open = calls;
    helper = null;
    calls = new Map();
    clearTimeout(idle);
    for (const call of open.values()) call.reject(reason);
  };
  const end = async () => {
    const ending = helper;
    if (!ending) return;
    leave(ended('The helper was ended'));
    const exit = once(ending, 'exit');
    if (ending instanceof Worker) void ending.terminate();
    else ending.kill('SIGKILL');
    await exit;
  };
  const settle = ({ id, result, error }: Answer) => {
    const call = calls.get(id);
    calls.delete(id);
    if (error) call?.reject(Object.assign(new Error(error.message), error));
    else call?.resolve(result);
    if (idleMs && calls.size === 0) idle = setTimeout(end, idleMs).unref();
  };
  const startHelper = () => {
    const started = start();
    const leaveIt = (reason: Error) => started === helper && leave(reason);
    started.on('message', settle);
    started.on('error', leaveIt);
    started.on('exit', code => leaveIt(ended(`The helper ended by itself (${code})`)));
    return started;
  };
  const call = (name: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      clearTimeout(idle);
      helper ??= startHelper();
      const id = ++lastId;
      calls.set(id, { resolve, reject });
      const message: Call = { id, name, args };
      if (helper instanceof Worker) helper.postMessage(message);
      else helper.send(message, error => error && settle({ id, error }));
    });

  const functions = new Proxy({} as Remote<Functions>, {
    // An object with a "then" would be taken for a promise.
    get: (_target, name) =>
      typeof name === 'string' && name !== 'then' ? (...args: unknown[]) => call(name, args) : undefined,
  });
  return { functions, end };
}

const ended = (message: string) => Object.assign(new Error(message), { code: HELPER_ENDED });

/** In the helper: does what is called for. A function that doesn't wait for anything keeps all others waiting. */
export function answerCalls(functions: Record<string, (...args: never[]) => unknown>): void {
  const answer = (message: Answer) =>
    parentPort ? parentPort.postMessage(message) : process.send?.(message);
  (parentPort ?? process).on('message', async ({ id, name, args }: Call) => {
    try {
      answer({ id, result: await functions[name]!(...(args as never[])) });
    } catch (error) {
      const code = error instanceof Error && (error as NodeJS.ErrnoException).code;
      answer({ id, error: { message: messageOf(error), ...(code && { code }) } });
    }
  });
  // Left alone by a backend that was killed, a process has nobody to work for.
  if (!parentPort) process.on('disconnect', () => process.exit());
}
