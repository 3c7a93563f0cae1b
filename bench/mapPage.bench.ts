/*
 * Measures how the map's page copes while an agent builds nodes and while a large business
 * scrolls. Both businesses are created through the backend before the page is reloaded, one with
 * 200 nodes and one with an empty pipeline that grows during the test. An empty page in the same
 * browser gives the frame figures that both are compared with, so it has to be measured first.
 */
import { openWorkbench } from '../testing/browser.ts';
import { mapCalls, showMap } from '../testing/map.ts';
import { countFrames, reportFrames, scrollThrough } from './frames.ts';
import { report } from './measure.ts';

const BUILT = 50;
/** How long an agent needs for one node, at its fastest. */
const PACE_MS = 50;
const LARGE = { pipelines: 10, nodes: 20 };
const STILL_MS = 4000;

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
/**
 * Four seconds in which the empty page does nothing, the best that this machine can be expected to
 * show.
 */
const still = await countFrames(bare, () => bare.waitForTimeout(STILL_MS));

await page.getByRole('button', { name: 'Growing' }).click();
// Created while the business is already on screen, so the page has to pick it up by itself before
// it can be clicked.
await call('POST /nodes', { pipelineId, name: 'Open' });
await page.getByRole('button', { name: 'Open', exact: true }).click();
// Waits until the open node has loaded its runs, so those requests don't count as caused by the
// building.
await page.getByText('No runs yet.').waitFor();
/**
 * Counts what the page itself asks of the API. With 50 nodes built, 100 requests would print a
 * ratio of 2.00.
 */
let requests = 0;
page.on('request', request => {
  if (request.url().includes('/api/')) requests++;
});
/**
 * The pause follows each answer, so building takes at least 50 * 50 ms = 2.5 seconds. It ends once
 * the last node is in the page's document; it needn't be in view.
 */
const building = await countFrames(page, async () => {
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
reportFrames('frames meanwhile, beside an empty page', building, still);

await page.getByRole('button', { name: 'Back to all businesses' }).click();
await page.getByRole('button', { name: 'Large' }).click();
// Node 10.20 was created last, so its presence is taken as the sign that the large business is
// loaded before the scrolling starts.
await page.getByText(`Node ${LARGE.pipelines}.${LARGE.nodes}`).waitFor({ state: 'attached' });
const scrolling = await countFrames(page, () => scrollThrough(page, '.layers'));
const size = LARGE.pipelines * LARGE.nodes;
reportFrames(`frames while a business of ${size} nodes scrolls, beside an empty page`, scrolling, still);
process.exit();
