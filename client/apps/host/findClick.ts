import { promiseTimeout } from '@vueuse/core';
import type { Entry } from '../../shared/keyboard/keyboardGuard.ts';
import { canTell, findTraces, type Traces } from './around.ts';

/** For so long after a click or a key, browsers call somebody active. */
const ACTIVE_MS = 5000;
/** Longer than a page takes that isn't kept from answering, */
const ANSWER_MS = 50;
/** and than any takes, which counts when the user has only just come there. */
const LONG_MS = 300;
const ARRIVAL_MS = 1000;
/** The workbench may hear of the mouse after the click. */
const MOUSE_MS = 100;

/** A mouse that has gone elsewhere hasn't clicked in the page, whatever that says. */
export const mayBeClick = ({ frame, stay: { mouse } }: Entry): boolean => !mouse || mouse === frame;

/**
 * Whether the user has clicked in a page since what had the keyboard before got it: `inTime`, while they may have typed
 * nothing yet, and `ever`, also of a page that was too busy to tell, unless they have gone on elsewhere by then.
 */
export function findClick(entry: Entry): { inTime: Promise<boolean>; ever: Promise<boolean> } {
  const { stay, leftAt } = entry;
  const frame = entry.frame as HTMLIFrameElement;
  if (!canTell(frame)) {
    const isActive = navigator.userActivation?.isActive ?? true;
    return { inTime: Promise.resolve(isActive && stay.mouse === frame), ever: Promise.resolve(false) };
  }

  const askedAt = performance.now();
  const limit = askedAt - stay.movedAt < ARRIVAL_MS ? LONG_MS : ANSWER_MS;
  const traces = findTraces(frame);
  const isPress = ({ pressedAt }: Traces) => pressedAt > stay.since;
  /** Screen readers click without pressing, and some browsers tell of no press. Keys would look the same. */
  const isOther = ({ isActive, pressedAt }: Traces) =>
    isActive &&
    performance.now() - askedAt < ANSWER_MS &&
    (stay.mouse === frame ? !pressedAt : performance.now() - leftAt > ACTIVE_MS);
  return {
    inTime: Promise.race([traces, promiseTimeout(limit)]).then(found =>
      Boolean(found && (isPress(found) || isOther(found))),
    ),
    ever: traces.then(async found => {
      if (!isPress(found)) return false;
      await promiseTimeout(MOUSE_MS);
      const isOver = !stay.mouse || stay.passed.has(frame);
      return isOver && stay.usedAt < askedAt;
    }),
  };
}
