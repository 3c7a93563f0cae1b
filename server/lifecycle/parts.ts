import { atMost } from '../shared/atMost.ts';

/** Ends what a start has begun; it may take its time, and may be called when the start had not got far. */
export type Stop = () => unknown;

/** For all parts together: the desktop shell kills a backend that takes longer than ten seconds. */
const STOP_TIMEOUT_MS = 8000;

const running: { name: string; stop: Stop }[] = [];
let isStopping = false;

/**
 * Starts one part of the backend and keeps what ends it. A part that fails leaves the others alone, unless it is
 * `essential`: then the backend doesn't start.
 */
export async function startPart(
  name: string,
  start: () => Stop | Promise<Stop>,
  { essential = false } = {},
): Promise<void> {
  try {
    running.push({ name, stop: await start() });
  } catch (error) {
    if (essential) throw error;
    console.error(`[Startup] ${name} could not start:`, error);
  }
  // The end was asked for while this part was still starting.
  if (isStopping) await stopParts();
}

/** Ends the parts in reverse order, each after the ones that rely on it. */
export async function stopParts(): Promise<void> {
  isStopping = true;
  const deadline = Date.now() + STOP_TIMEOUT_MS;
  for (let part = running.pop(); part; part = running.pop()) {
    let hasEnded = false;
    const ending = stopPart(part).then(() => {
      hasEnded = true;
    });
    await atMost(Math.max(deadline - Date.now(), 0), ending);
    if (!hasEnded) console.warn(`[Shutdown] ${part.name} takes too long: the backend ends without it`);
  }
}

async function stopPart({ name, stop }: (typeof running)[number]): Promise<void> {
  try {
    await stop();
  } catch (error) {
    console.error(`[Shutdown] ${name} could not be stopped:`, error);
  }
}
