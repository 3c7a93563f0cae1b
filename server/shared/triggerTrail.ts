import { AsyncLocalStorage } from 'node:async_hooks';

/** Which triggers have led to what happens, the latest last; `isJob` when a job that was started so is at work. */
export interface Trail {
  triggers: string[];
  isJob: boolean;
}

const trails = new AsyncLocalStorage<Trail>();

export const currentTrail = (): Trail => trails.getStore() ?? { triggers: [], isJob: false };

/** Whatever `work` brings about, however much later, is due to these triggers. */
export const followTrail = <Result>({ triggers, isJob }: Trail, work: () => Result): Result =>
  trails.run({ triggers: [...triggers], isJob }, work);

/** From here on, what goes on is also due to a trigger: its message has reached a turn that had begun for something else. */
export function joinTrail(trigger: string): void {
  trails.getStore()?.triggers.push(trigger);
}
