/*
 * Times how soon the page of a composed app is drawn in the workbench, and follows the memory
 * while such a page stores a file of 1 GB. What drawing is compared with is a static copy of the
 * app's own elements, taken from its frame and put into the app's folder. Both are loaded by the
 * same function, which waits for a 'drawn' message and one more frame. The upload comes last, in a
 * frame opened anew.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { showAppPage } from '../testing/appPages.ts';
import { openWorkbench } from '../testing/browser.ts';
import { descendantsOf } from '../testing/processes.ts';
import { median, report } from './measure.ts';

const ROUNDS = 25;
const GIGABYTE = 1024 ** 3;

/**
 * The id is the type in lower case, 'ChatPanel' becoming 'chatpanel', so ids are unique only as
 * long as each type occurs once in the schema.
 */
const block = (type: string, props: object = {}) => ({ type, id: type.toLowerCase(), props });
const schema = {
  version: 1,
  layout: {
    type: 'cols',
    children: [
      {
        type: 'rows',
        children: [block('ChatPanel', { agent: 'a' }), block('FileList'), block('WorkflowBoard')],
      },
      {
        type: 'rows',
        children: [
          block('Form', { fields: [...Array(8)].map((_, n) => ({ key: `f${n}`, label: `Field ${n}` })) }),
          block('MarkdownView', { content: '# Title\n\nSome **words**.\n\n- one\n- two\n'.repeat(20) }),
          block('MediaView'),
        ],
      },
    ],
  },
};

await using workbench = await openWorkbench();
const { backend, page } = workbench;
const body = { title: 'App', ui: { type: 'composed' }, uiSchema: schema };
const { id } = await backend.json('/api/apps', { body });

const frame = await showAppPage(page, backend.url, id);
// The copy is made from the frame's content, so it must not be read before the blocks have filled
// in what they show.
await frame.getByText('No workflow attached').waitFor();
/** The same elements, without what draws them and asks for them. */
const drawn = (await frame.content()).replace(/<script.*?<\/script>/gs, '');
const folder = join(backend.dataDir, 'app-data', id);
const plain = join(folder, 'ui-vendor', 'plain.html');
mkdirSync(join(folder, 'ui-vendor'), { recursive: true });
// The copy has lost its scripts and could not report anything, so it gets one that sends the
// message `timeFrame` waits for. Without it the promise would never resolve.
writeFileSync(plain, drawn.replace('</body>', "<script>parent.postMessage('drawn', '*')</script></body>"));

/** From the moment the frame is there until its page says that it is drawn, and the browser has shown it. */
const timeFrame = (shown: Page, src: string): Promise<number> =>
  shown.evaluate(`new Promise(resolve => {
    reports.length = 0;
    const startedAt = performance.now();
    show('${src}');
    const look = () => {
      if (reports.length === 0) return requestAnimationFrame(look);
      requestAnimationFrame(() => resolve(performance.now() - startedAt));
    };
    around.contentWindow.addEventListener('message', ({ data }) => data === 'drawn' && reports.push(data));
    look();
  })`);
const composed: number[] = [];
const bare: number[] = [];
// The round is part of both URLs, so no document can come from the cache under the address of an
// earlier round. The two kinds take turns, so a slow moment of the machine falls on both.
for (let round = 0; round < ROUNDS; round++) {
  composed.push(await timeFrame(page, `/vnxapp-runtime/composed.html?app=${id}&v=${round}`));
  bare.push(await timeFrame(page, `/app-runtime/${id}/ui-vendor/plain.html?v=${round}`));
}
report('from the frame to the drawn page', median(composed), median(bare), 'ms');

const source = mkdtempSync(join(tmpdir(), 'vantrel-bench-'));
const file = join(source, 'film.mp4');
writeFileSync(file, '');
// Stretches the empty file to 1,073,741,824 bytes, which read as zeros, without having to write
// them.
truncateSync(file, GIGABYTE);
/**
 * Adds up resident memory in MB, as Linux shows it under /proc: 204800 kB count as 200.
 */
const memoryOf = (pids: number[]) =>
  pids.reduce((sum, pid) => {
    try {
      return (
        sum + Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) / 1024
      );
    } catch {
      // A process may end between being listed and being read; it then adds nothing and the sum
      // goes on.
      return sum;
    }
  }, 0);
/**
 * The browser's processes are looked up at each reading, as they come and go with the pages. They
 * are whatever descends from this process, except the backend.
 */
const watched = {
  backend: () => memoryOf([backend.process.pid!]),
  browser: () => memoryOf(descendantsOf(process.pid).filter(pid => pid !== backend.process.pid)),
};
const again = await showAppPage(page, backend.url, id);
await again.getByText('No workflow attached').waitFor();
const before = { backend: watched.backend(), browser: watched.browser() };
/**
 * A copy, so that `before` keeps its values for the report while the timer raises these.
 */
const most = { ...before };
/**
 * Keeps the highest reading; a peak shorter than 50 ms can fall between two of them.
 */
const timer = setInterval(() => {
  most.backend = Math.max(most.backend, watched.backend());
  most.browser = Math.max(most.browser, watched.browser());
}, 50);
const startedAt = performance.now();
await again.locator('input[type=file]').setInputFiles(file);
// The name of the film in the page is the sign that it is stored. Ten minutes are the limit.
await again.getByText('film.mp4').waitFor({ timeout: 600_000 });
clearInterval(timer);
console.log(`a page stores 1 GB in ${((performance.now() - startedAt) / 1000).toFixed(1)} s`);
for (const who of ['backend', 'browser'] as const) {
  console.log(
    `  memory of the ${who}: ${before[who].toFixed(0)} MB before, ${most[who].toFixed(0)} MB at most`,
  );
}
rmSync(source, { recursive: true });
process.exit();
