import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { openWorkbench } from '../testing/browser.ts';
import { mapCalls, showMap } from '../testing/map.ts';
import { report } from './measure.ts';

const BUILT = 50;
/** How long an agent needs for one node, at its fastest. */
const PACE_MS = 50;
const LARGE = { pipelines: 10, nodes: 20 };
const SCROLL_MS = 4000;

await using workbench = await openWorkbench({ prepare: showMap });
const { page, backend } = workbench;
const call = mapCalls(backend);
const { id: businessId } = await call('POST /businesses', { name: 'Large' });
for (let line = 1; line <= LARGE.pipelines; line++) {
  const { id: pipelineId } = await call('POST /pipelines', { businessId, name: `Line ${line}` });
  for (let at = 1; at <= LARGE.nodes; at++) {
    await call('POST /nodes', {
      pipelineId,
      name: `Node ${line}.${at}`,
      description: 'What it is there for',
    });
  }
}
const { id: growing } = await call('POST /businesses', { name: 'Growing' });
const { id: pipelineId } = await call('POST /pipelines', { businessId: growing, name: 'Line' });

await page.reload();
await page.getByRole('button', { name: 'Business Twin' }).click();
const bare = await page.context().newPage();
const script = { path: join(import.meta.dirname, 'programs', 'inPage.js') };
await Promise.all([bare.addScriptTag(script), page.addScriptTag(script)]);
const still = await measure(bare, () => bare.waitForTimeout(SCROLL_MS));

await page.getByRole('button', { name: 'Growing' }).click();
await call('POST /nodes', { pipelineId, name: 'Open' });
await page.getByRole('button', { name: 'Open', exact: true }).click();
await page.getByText('No runs yet.').waitFor();
let requests = 0;
page.on('request', request => {
  if (request.url().includes('/api/')) requests++;
});
const building = await measure(page, async () => {
  for (let at = 1; at <= BUILT; at++) {
    await call('POST /nodes', { pipelineId, name: `Built ${at}` });
    await page.waitForTimeout(PACE_MS);
  }
  await page.getByText(`Built ${BUILT}`).waitFor({ state: 'attached' });
});
report(
  `requests while ${BUILT} nodes are built beside an open one, over the changes themselves`,
  requests,
  BUILT,
  '',
);
report('frames meanwhile, beside an empty page', building.framesPerSecond, still.framesPerSecond, '/s');
console.log(`tasks over 50 ms: ${building.longTasks.map(Math.round).join(', ') || 'none'}`);

await page.getByRole('button', { name: 'Back to all businesses' }).click();
await page.getByRole('button', { name: 'Large' }).click();
await page.getByText(`Node ${LARGE.pipelines}.${LARGE.nodes}`).waitFor({ state: 'attached' });
const scrolling = await measure(page, () =>
  page.evaluate(`new Promise(resolve => {
    const box = document.querySelector('.layers');
    const startedAt = performance.now();
    const scroll = now => {
      const at = (now - startedAt) / ${SCROLL_MS};
      box.scrollTop = (box.scrollHeight - box.clientHeight) * (1 - Math.abs(1 - 2 * at));
      if (at < 1) requestAnimationFrame(scroll);
      else resolve();
    };
    requestAnimationFrame(scroll);
  })`),
);
const size = LARGE.pipelines * LARGE.nodes;
report(
  `frames while a business of ${size} nodes scrolls, beside an empty page`,
  scrolling.framesPerSecond,
  still.framesPerSecond,
  '/s',
);
console.log(`tasks over 50 ms: ${scrolling.longTasks.map(Math.round).join(', ') || 'none'}`);
process.exit();

async function measure(target: Page, work: () => Promise<unknown>) {
  await target.bringToFront();
  await target.evaluate('startCounting()');
  await work();
  return (await target.evaluate('stopCounting()')) as { framesPerSecond: number; longTasks: number[] };
}
