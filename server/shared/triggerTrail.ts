import { AsyncLocalStorage } from 'node:async_hooks';

/** Which triggers have led to what happens, the latest last; `isJob` when a job that was started so is at work. */
export interface Trail {
  triggers: string[];
  isJob: boolean;
}

/** In calls of the backend to its own API. */
export const TRAIL_HEADER = 'X-Trigger-Trail';

const NO_TRAIL: Trail = { triggers: [], isJob: false };

const trails = new AsyncLocalStorage<Trail>();

export const currentTrail = (): Trail => trails.getStore() ?? NO_TRAIL;

/** Whatever `work` brings about, however much later, is due to these triggers. */
export const followTrail = <Result>({ triggers, isJob }: Trail, work: () => Result): Result =>
  trails.run({ triggers: [...triggers], isJob }, work);

/** What `work` brings about when it is called later is due to what goes on now. */
export const keepTrail = (work: () => void): (() => void) => AsyncLocalStorage.bind(work);

/** From here on, what goes on is also due to a trigger: its message has reached a turn that had begun for something else. */
export function joinTrail(trigger: string): void {
  trails.getStore()?.triggers.push(trigger);
}

/** Whatever isn't a trail is none. */
export function readTrail(header: string | undefined): Trail {
  try {
    const { triggers, isJob } = JSON.parse(header ?? '{}');
    return Array.isArray(triggers) ? { triggers: triggers.map(String), isJob: isJob === true } : NO_TRAIL;
  } catch {
    return NO_TRAIL;
  }
}
