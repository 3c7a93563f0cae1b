import { Console } from 'node:console';
import { writeSync } from 'node:fs';
import { openLog, rotateLog } from '../scripts/lib/serverLog.mjs';

export function rotateLogIfNeeded(dataDir: string): void {
  for (const done of rotateLog(dataDir)) console.log(`[Shell] ${done}`);
}

/** From now on the log holds all that this process prints, and so what it hands on from the backend. */
export function keepOutput(dataDir: string): void {
  const { file } = openLog(dataDir);
  for (const stream of [process.stdout, process.stderr]) {
    const print = stream.write.bind(stream) as (...args: unknown[]) => boolean;
    stream.write = (...args: unknown[]) => {
      append(file, args[0] as string | Uint8Array);
      return print(...args);
    };
    // Whoever reads what is printed may go away; the log goes on.
    stream.on('error', () => {});
  }
  // On Windows, the console that Electron gives its applications passes by the streams.
  const { log, info, warn, error } = new Console(process.stdout, process.stderr);
  Object.assign(console, { log, info, warn, error });
}

function append(file: number, chunk: string | Uint8Array): void {
  try {
    writeSync(file, chunk as string);
  } catch {
    // A full disk ends neither the backend nor its windows.
  }
}
