import type { ActRequest } from '../../records/browser.ts';
import {
  buildActionScript,
  buildFocusScript,
  buildKeyScript,
  buildSliderScript,
  buildTypedScript,
} from './building.ts';

/** Some pages draw a field anew once it has the focus. */
const FOCUS_MS = 150;
/** Some editors draw what was typed a moment later. */
const DRAWING_MS = [50, 200, 0];
/** So many keys are pressed before it is asked again whether somebody still wants them. */
const KEYS_AT_ONCE = 10;

/** Runs a script in the page. */
export type Run = <Value>(script: string) => Promise<Value>;

/** Whether what was typed is there, soon. */
export async function hasArrived(look: () => Promise<boolean>): Promise<boolean> {
  for (const patience of DRAWING_MS) {
    if (await look()) return true;
    await new Promise(done => setTimeout(done, patience));
  }
  return false;
}

export const NOT_TYPED = '文本未实际写入目标，请重新快照后重试';

/**
 * Types by scripts alone, so that the text gets to its field whatever has the keyboard. Answers why it isn't there;
 * what `isSlider` has to be moved.
 */
export async function fill(run: Run, action: ActRequest): Promise<{ isSlider?: true; fault?: string }> {
  await run(buildFocusScript(action));
  await new Promise(done => setTimeout(done, FOCUS_MS));
  const { isSlider } = await run<{ isSlider?: true }>(buildActionScript(action));
  if (isSlider) return { isSlider };
  return (await hasArrived(() => run(buildTypedScript(action)))) ? {} : { fault: NOT_TYPED };
}

/**
 * Moves a slider that its page has drawn, by the keyboard; how far a key goes shows with the first one. Answers where
 * it has stopped if it can't be brought to its place, or when it `isOver`.
 */
export async function slide(
  run: Run,
  action: ActRequest,
  isOver: () => boolean,
): Promise<{ fault?: string }> {
  const read = () => run<number>(buildSliderScript(action));
  const wanted = Number(action.text || Number.NaN);
  let place = await read();
  let step = Number.POSITIVE_INFINITY;
  for (let way = wanted - place; way && !isOver(); way = wanted - place) {
    const keys = Math.min(Math.max(1, Math.round(Math.abs(way) / step)), KEYS_AT_ONCE);
    await run(buildKeyScript(action, way > 0 ? 'ArrowRight' : 'ArrowLeft', keys));
    const next = await read();
    step = Math.abs(next - place) / keys;
    place = next;
    if (!(Math.abs(wanted - next) < Math.abs(way))) break;
  }
  return place === wanted ? {} : { fault: `滑块停在 ${place}，无法移到该值` };
}
