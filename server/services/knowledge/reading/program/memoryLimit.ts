import { Worker } from 'node:worker_threads';

const LOOK = `
const { workerData } = require('node:worker_threads');
setInterval(() => {
  if (process.memoryUsage.rss() > workerData) process.kill(process.pid, 'SIGKILL');
}, 50);`;

/**
 * Ends this process when it takes more memory than this. Node's own limit is for objects alone, and not for pictures
 * and what libraries in other languages take. The thread looks even while this one is busy.
 */
export function limitMemory(bytes: number): void {
  new Worker(LOOK, { eval: true, workerData: bytes }).unref();
}
