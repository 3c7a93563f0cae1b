/*
 * Measures what it costs an agent, in time and tokens, to use a browser within the desktop app,
 * beside a bare browser at work on the same page. A local server makes a list page of the size
 * that the URL names; the agent opens it in the app, `bare` opens it directly. The agent's times
 * are read out of the backend's log, the bare ones are taken here. While the agent then waits for
 * a text, the page itself records its longest pause.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { estimateTokens, estimateToolsTokens } from '../server/runtime/window/tokens.ts';
import { launchBrowser } from '../testing/browser.ts';
import { act, startAgent } from '../testing/browsingAgent.ts';
import { startDesktop } from '../testing/desktop.ts';
import { median, report } from './measure.ts';

const ROUNDS = 9;
const WAIT_MS = 5000;

/** Rows as in a list of goods, one element in ten a link; something changes ten times a second. */
const pageOf = (elements: number) => `<!doctype html><title>List</title><button type="button">First</button>
  <p id="clock"></p>${'<div><a href="#">Ripstop nylon</a><p><b>20D</b> <i>38 g/m²</i> <span>150 cm</span> <u>3,000 mm</u></p><p><s>24</s> <em>23.80</em></p></div>'.repeat(elements / 10)}
  <script>
    let last = performance.now();
    longest = 0;
    const tick = () => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
      setTimeout(tick);
    };
    tick();
    setInterval(() => { clock.textContent = Date.now(); }, 100);
  </script>`;

/**
 * The path is the number of elements: /200 gives 200 / 10 = 20 rows. A path that is no number
 * becomes NaN, which `repeat` takes as 0, so the answer is a page without rows.
 */
const server = createServer((req, res) =>
  res.setHeader('Content-Type', 'text/html; charset=utf-8').end(pageOf(Number(req.url?.slice(1)))),
).listen(0, '127.0.0.1');
await once(server, 'listening');
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

const agent = await startAgent();
await using desktop = await startDesktop(agent.options);
const page = await desktop.workbench();
await page.getByText('Agent ann').first().click();
await using browser = await launchBrowser();
const bare = await browser.newPage();

/**
 * The callback runs in Electron's main process and can't see the variables of this one, so the
 * expression has to travel as an argument.
 */
const inView = (expression: string) =>
  desktop.app.evaluate(
    ({ webContents }, script) =>
      webContents
        .getAllWebContents()
        .find(view => view.getType() === 'webview')!
        .executeJavaScript(script),
    expression,
  );
/** How long a tool took, as the backend has noted it. */
const timesOf = (tool: string) =>
  [...desktop.output().matchAll(new RegExp(`Tool agent_browser_${tool} succeeded after (\\d+)ms`, 'g'))].map(
    ([, ms]) => Number(ms),
  );
async function timeBare(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  return median(times);
}

for (const elements of [200, 20_000]) {
  await agent.use(page, 'open', { url: site + elements });
  for (let round = 0; round < ROUNDS; round++) await act(agent, page, 'click', 'First');
  await bare.goto(site + elements);
  // Reads 200 texts at most: the small page has 20 links and a button, the large one 2000 links,
  // of which the cut leaves a part.
  const listing = await timeBare(() =>
    bare.evaluate("[...document.querySelectorAll('a, button')].slice(0, 200).map(one => one.innerText)"),
  );
  const clicking = await timeBare(() => bare.mouse.click(20, 20));
  // The log keeps growing over both page sizes; the last 9 entries belong to the present one.
  report(`snapshot of ${elements} elements`, median(timesOf('snapshot').slice(-ROUNDS)), listing, 'ms');
  report(`click among ${elements} elements`, median(timesOf('act').slice(-ROUNDS)), clicking, 'ms');
  // The page assigns `longest` without declaring it, so it is global and can be set back from
  // here. Pauses from loading and clicking then don't count.
  await inView('longest = 0');
  // The page never contains this text, so the wait has to go on until its time is up.
  await agent.use(page, 'wait', { condition: 'text', text: 'never there', timeout_ms: WAIT_MS });
  console.log(`  a wait stops the page for ${Number(await inView('longest')).toFixed(0)} ms at most`);
}
const whole = JSON.stringify(await agent.use(page, 'snapshot', {}));
console.log(`a snapshot of 200 elements takes ${estimateTokens(whole).toLocaleString('en-US')} tokens`);
const own = agent.tools().filter(({ function: { name } }) => name.includes('_browser_'));
console.log(
  `the ${own.length} browser tools take ${estimateToolsTokens(own).toLocaleString('en-US')} tokens`,
);
// The server is still listening and would keep the process alive.
process.exit();
