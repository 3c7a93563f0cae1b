import type { AppCheck, PageFinding } from '../../../server/shared/records/apps.ts';

/** What a page has to fetch first comes a moment after it. */
const PATIENCE_MS = 5000;
const PAUSE_MS = 200;

/** Looks at a page until all is there that has to be, or for a while. */
export async function lookForAll(
  checks: AppCheck[],
  look: (checks: AppCheck[]) => Promise<PageFinding[]>,
): Promise<PageFinding[]> {
  const end = Date.now() + PATIENCE_MS;
  for (;;) {
    const found = await look(checks).catch(({ message }: Error) =>
      checks.map(({ id }): PageFinding => ({ id, passed: false, message })),
    );
    if (found.every(({ passed }) => passed) || Date.now() > end) return found;
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS));
  }
}
