import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { report } from './measure.ts';

interface Frames {
  framesPerSecond: number;
  /** In milliseconds. */
  longTasks: number[];
}

const SCRIPT = join(import.meta.dirname, 'programs', 'inPage.js');
const SCROLL_MS = 4000;

/** What a page draws during some work. */
export async function countFrames(page: Page, work: () => Promise<unknown>): Promise<Frames> {
  await page.addScriptTag({ path: SCRIPT });
  await page.bringToFront();
  await page.evaluate('startCounting()');
  await work();
  return page.evaluate('stopCounting()');
}

/** Prints it beside what a bare page draws. */
export function reportFrames(what: string, ours: Frames, bare: Frames): void {
  report(what, ours.framesPerSecond, bare.framesPerSecond, '/s');
  console.log(`tasks over 50 ms: ${ours.longTasks.map(Math.round).join(', ') || 'none'}`);
}

/** From the top of a box to its end and back, so fast that every frame shows something else. */
export const scrollThrough = (page: Page, selector: string): Promise<unknown> =>
  scroll(
    page,
    selector,
    `const at = (now - startedAt) / ${SCROLL_MS};
    box.scrollTop = (box.scrollHeight - box.clientHeight) * (1 - Math.abs(1 - 2 * at));
    isOver = at >= 1;`,
  );

/** Runs a script before each frame, with the `box` to scroll, until it has set `isOver`. */
export const scroll = (page: Page, selector: string, inEachFrame: string): Promise<unknown> =>
  page.evaluate(`new Promise(resolve => {
    const box = document.querySelector('${selector}');
    const startedAt = performance.now();
    let isOver = false;
    const scroll = now => {
      ${inEachFrame}
      if (isOver) resolve();
      else requestAnimationFrame(scroll);
    };
    requestAnimationFrame(scroll);
  })`);
