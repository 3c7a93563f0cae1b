/** Ends what a start has begun; it may take its time, and may be called when the start had not got far. */
export type Stop = () => unknown;

const running: { name: string; stop: Stop }[] = [];

/** Starts one part of the backend and keeps what ends it; a part that fails leaves the others alone. */
export async function startPart(name: string, start: () => Stop | Promise<Stop>): Promise<void> {
  try {
    running.push({ name, stop: await start() });
  } catch (error) {
    console.error(`[Startup] ${name} could not start:`, error);
  }
}

/** Ends the parts in reverse order, each after the ones that rely on it. */
export async function stopParts(): Promise<void> {
  for (let part = running.pop(); part; part = running.pop()) {
    try {
      await part.stop();
    } catch (error) {
      console.error(`[Shutdown] ${part.name} could not be stopped:`, error);
    }
  }
}
