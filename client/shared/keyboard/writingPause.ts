/** Whether this is something to write into. */
export const isField = (element: Element | null): boolean => element?.matches(':read-write, select') ?? false;

const PAUSE_MS = 300;
const LIMIT_MS = 10_000;

/** Waits for a pause in what the user writes: what loads now may take the keyboard for a moment. */
export function writingPause(): Promise<void> {
  return new Promise(resolve => {
    const end = () => {
      window.removeEventListener('keydown', wait, { capture: true });
      clearTimeout(limit);
      resolve();
    };
    const wait = () => {
      clearTimeout(pause);
      pause = setTimeout(end, PAUSE_MS);
    };
    let pause = setTimeout(end, PAUSE_MS);
    const limit = setTimeout(end, LIMIT_MS);
    window.addEventListener('keydown', wait, { capture: true });
  });
}
