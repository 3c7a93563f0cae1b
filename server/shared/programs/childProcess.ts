import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Reads "+ pid" and "- pid" lines; when its input ends, because the backend has ended in whatever way, it
 * ends the processes that are still listed. A negative id stands for a process group.
 */
const KEEPER = `alive=" "
while read -r sign pid; do
  case $sign in
    +) alive="$alive$pid " ;;
    -) alive="\${alive%% "$pid" *} \${alive#* "$pid" }" ;;
  esac
done
for pid in $alive; do kill -KILL "$pid" 2>/dev/null; done`;

const children = new Set<number>();
process.once('exit', endChildren);
let keeper: ChildProcess | null = null;

/** A process of Node, or of the desktop shell. */
interface Child {
  pid?: number;
  once(event: string, listener: () => void): unknown;
}

/**
 * Makes a child process end with this one, also when this one is killed and can run no exit hooks.
 * Every long-lived child is registered here right after it was started.
 */
export function endWithBackend(child: Child, options: { group?: boolean } = {}): void {
  const { pid } = child;
  if (pid === undefined) return;
  const target = options.group && process.platform !== 'win32' ? -pid : pid;
  children.add(target);
  tellKeeper(`+ ${target}`);
  // What a group's leader has left running may still hold its output.
  child.once(options.group ? 'close' : 'exit', () => {
    children.delete(target);
    tellKeeper(`- ${target}`);
  });
}

/** Ends a child that was started as `detached`, and with it everything that it has started. */
export function endGroup({ pid }: ChildProcess, signal: NodeJS.Signals = 'SIGKILL'): void {
  if (pid === undefined) return;
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore' }).on('error', () => {});
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // It has ended by itself.
  }
}

/** Ends the registered children now, for an end of this process that runs no exit hooks. */
export function endChildren(): void {
  for (const target of children) {
    try {
      process.kill(target, 'SIGKILL');
    } catch {
      // It has ended by itself.
    }
  }
}

function tellKeeper(line: string): void {
  if (process.platform === 'win32') return;
  if (!keeper) {
    keeper = spawn('/bin/sh', ['-c', KEEPER], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
    keeper.on('error', error => console.warn('[Process] child keeper could not start:', error.message));
    keeper.stdin?.on('error', () => {});
    keeper.unref();
    (keeper.stdin as unknown as { unref?: () => void } | null)?.unref?.();
  }
  keeper.stdin?.write(`${line}\n`);
}
