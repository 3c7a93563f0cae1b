/*
 * Counts the frames of the chat page while a long Markdown reply streams into a conversation of
 * 200 earlier answers, beside a blank page to which plain text is added at the same pace. A local
 * model server sends the reply in small pieces with pauses, and the workbench under test uses that
 * server as its model. Both pages are measured at normal speed and again with the processor slowed
 * four times. The old answers must be in place before the first measurement, as they are part of
 * its load.
 */
import type { Page } from 'playwright-core';
import { openWorkbench } from '../testing/browser.ts';
import { answerReview, withModel } from '../testing/chat.ts';
import { type ModelStep, startModelServer } from '../testing/modelServer.ts';
import { countFrames, reportFrames } from './frames.ts';

const MESSAGES = 200;
const REPLY_LENGTH = 50_000;
const PLAIN_LENGTH = 10_000;
const STEP_LENGTH = 60;
const STEP_MS = 50;

/** What agents write: headings, lists, tables, code and prose in two languages. */
const SECTION = `## How the numbers came about

The **returns** fell to 3.1 %, and \`margin.py\` explains why: freight is charged by weight. 只有一个渠道低于目标毛利，原因是头程运费上涨，其他渠道都在改善。

- Orders of the first week, *without* samples
- Returns that were paid back, see https://example.com/returns
- 运费按重量计算，每公斤 6.8 元

| Channel | Sales | Margin |
|---|--:|--:|
| Shop | 212,400 | 51.3 % |
| Marketplace | 168,900 | 38.6 % |

\`\`\`python
net = gross - returns - freight * weight_kg
margin = net / gross  # target: 0.42
\`\`\`

`;
/**
 * Repeats the section often enough and cuts the last copy off, so the reply has exactly 50,000
 * characters.
 */
const REPLY = SECTION.repeat(Math.ceil(REPLY_LENGTH / SECTION.length)).slice(0, REPLY_LENGTH);

await using model = await startModelServer();
// Review requests get their own answer; anything else gets the long reply.
model.answerAlways(request => answerReview(request) ?? growing(REPLY));
await using workbench = await openWorkbench(withModel(model));
const { page, backend } = workbench;
await page.getByRole('textbox').waitFor();
// Reports finished answers straight to the backend, which fills the conversation without waiting
// for the model 200 times.
for (let at = 0; at < MESSAGES; at++) {
  const data = { response: SECTION, steps: [], durationMs: 1000 };
  const body = { type: 'complete', taskId: `task-${at}`, agentId: 'agent-001', data };
  await backend.request('/api/agent/progress', { body });
}

const bare = await page.context().newPage();
const pace = JSON.stringify({ length: PLAIN_LENGTH, stepLength: STEP_LENGTH, stepMs: STEP_MS });

for (const slowdown of [1, 4]) {
  // 10,000 characters in steps of 60 take 167 steps, a little over 8 seconds.
  const plain = await countSlowed(bare, slowdown, () => bare.evaluate(`writePlainText(${pace})`));
  const ours = await countSlowed(page, slowdown, async () => {
    // Listens before the question is sent, so the event of its completion can't slip by.
    const events = await backend.events();
    await page.getByRole('textbox').fill('Explain the numbers');
    await page.keyboard.press('Enter');
    // Looking for the end in the page would cost it time.
    await events.next('agent_progress', ({ type }) => type === 'complete', 120_000);
    events.close();
  });
  const speed = slowdown === 1 ? '' : `, processor slowed ${slowdown} times`;
  reportFrames(`frames while a long reply grows${speed}`, ours, plain);
}
process.exit();

function growing(text: string): ModelStep[] {
  // `[^]` matches line breaks too, which `.` would drop from the reply. 50,000 characters make 834
  // pieces, and with 50 ms after each the reply takes about 42 seconds, well within the 120 that
  // the caller waits.
  const pieces = text.match(new RegExp(`[^]{1,${STEP_LENGTH}}`, 'g')) ?? [];
  return pieces.flatMap(piece => [{ text: piece }, { wait: STEP_MS }]);
}

/** As on a slower processor. */
async function countSlowed(target: Page, slowdown: number, work: () => Promise<unknown>) {
  // Throttling goes through the DevTools protocol, so this needs a Chromium browser.
  const session = await target.context().newCDPSession(target);
  await session.send('Emulation.setCPUThrottlingRate', { rate: slowdown });
  const counted = await countFrames(target, work);
  // Takes the brake off again, so this page doesn't stay slowed while the other one is measured.
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  return counted;
}
