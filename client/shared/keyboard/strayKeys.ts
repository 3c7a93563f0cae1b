const PAUSE_MS = 1000;
/** Screen readers click without a pointer. */
export const CLICKS: ('pointerdown' | 'click')[] = ['pointerdown', 'click'];

let end: (() => void) | null = null;

/** Whether keys are on their way that were meant for a text that is gone. Nothing may take the keyboard now by itself. */
export const areKeysStray = (): boolean => end !== null;

/**
 * Whoever is in the middle of a text that somebody else deletes may look at their paper, and type on. Until they pause for
 * a moment or click, their keys reach nothing that stands there now.
 */
export function dropStrayKeys(): void {
  end?.();
  (document.activeElement as HTMLElement | null)?.blur();
  // What input methods write goes there without any key.
  getSelection()?.removeAllRanges();
  const drop = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'keydown') wait();
  };
  const wait = () => {
    clearTimeout(pause);
    pause = setTimeout(stop, PAUSE_MS);
  };
  const stop = () => {
    clearTimeout(pause);
    for (const type of KEYS) window.removeEventListener(type, drop, { capture: true });
    for (const type of CLICKS) window.removeEventListener(type, stop, { capture: true });
    end = null;
  };
  let pause = setTimeout(stop, PAUSE_MS);
  for (const type of KEYS) window.addEventListener(type, drop, { capture: true });
  for (const type of CLICKS) window.addEventListener(type, stop, { capture: true });
  end = stop;
}

const KEYS = ['keydown', 'keyup'] as const;
