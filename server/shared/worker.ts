import { AsyncLocalStorage } from 'node:async_hooks';

const workers = new AsyncLocalStorage<string>();

/** A turn of an agent, with its sub-agents. */
export const turnWorker = (taskId: string): string => `turn:${taskId}`;

/** A job, whoever does its steps. It has one run at a time. */
export const jobWorker = (jobId: string): string => `job:${jobId}`;

/** Whatever `work` writes, however much later, is written by this turn or job. */
export const workAs = <Result>(worker: string, work: () => Result): Result => workers.run(worker, work);

/** Who is at work; nobody where a person does something. */
export const currentWorker = (): string | undefined => workers.getStore();
