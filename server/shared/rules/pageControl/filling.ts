/** Some editors draw what was typed a moment later. */
const DRAWING_MS = [50, 200, 0];
/** More would take too long. */
const MOST_KEYS = 1000;

/** Whether what was typed is there, soon. */
export async function hasArrived(look: () => Promise<boolean>): Promise<boolean> {
  for (const patience of DRAWING_MS) {
    if (await look()) return true;
    await new Promise(done => setTimeout(done, patience));
  }
  return false;
}

export const NOT_TYPED = '文本未实际写入目标，请重新快照后重试';
export const sliderText = (place: number): string => `滑块停在 ${place}，无法移到该值`;

export type SliderKey = 'ArrowLeft' | 'ArrowRight';

/**
 * Moves a slider that its page has drawn, by the keyboard; how far a key goes shows with the first one. Answers where it
 * stands then, which is beside the wanted place if it can't be brought there.
 */
export async function moveSlider(
  wanted: number,
  read: () => Promise<number>,
  press: (key: SliderKey, times: number) => Promise<unknown>,
): Promise<number> {
  let place = await read();
  let step = Number.POSITIVE_INFINITY;
  for (;;) {
    const way = wanted - place;
    if (!way) return place;
    const keys = Math.min(Math.max(1, Math.round(Math.abs(way) / step)), MOST_KEYS);
    await press(way > 0 ? 'ArrowRight' : 'ArrowLeft', keys);
    const next = await read();
    step = Math.abs(next - place) / keys;
    place = next;
    if (Math.abs(wanted - next) >= Math.abs(way)) return place;
  }
}
