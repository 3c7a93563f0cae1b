/*
 * Drives the connectors page in a browser through one long scenario, from connecting WeChat, WeCom
 * and Feishu to disconnecting them again. The test plays the outside world by writing to the state
 * of the platform objects, such as a scanned code or a refused send, and then waits for the page
 * to show the consequence. The steps build on one another: the refused reply needs the running
 * WeCom connector, and the loop at the end needs all three running.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { waitUntil } from '../testing/backend.ts';
import { openWorkbench } from '../testing/browser.ts';
import { withModel } from '../testing/chat.ts';
import { startFeishuPlatform } from '../testing/feishuPlatform.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { startWecomPlatform } from '../testing/wecomPlatform.ts';
import { startWeixinPlatform } from '../testing/weixinPlatform.ts';

const card = (page: Page, name: string) => page.getByRole('article', { name });
/**
 * `exact` matters because names otherwise match as parts of longer ones, and 'Connect' would also
 * find 'Disconnect'.
 */
const press = (page: Page, name: string, button: string) =>
  card(page, name).getByRole('button', { name: button, exact: true }).press('Enter');

async function openConnectors(page: Page) {
  await page.getByRole('button', { name: 'System', exact: true }).press('Enter');
  await page.getByRole('button', { name: 'Connectors', exact: true }).press('Enter');
}

test('a user connects all platforms, and decides about a reply that was refused', async () => {
  await using model = await startModelServer();
  await using wecom = await startWecomPlatform();
  await using feishu = await startFeishuPlatform();
  await using weixin = await startWeixinPlatform();
  const { env, prepare } = withModel(model, { agents: ['ann'], env: { ...wecom.env, ...weixin.env } });
  await using workbench = await openWorkbench({
    env,
    // This takes the place of the `prepare` that comes from `withModel`, so it has to call that
    // one itself or its preparation would be lost.
    prepare(dataDir) {
      prepare!(dataDir);
      wecom.install(dataDir);
      feishu.install(dataDir);
    },
  });
  const { page } = workbench;
  await openConnectors(page);

  await press(page, 'WeChat', 'Connect');
  await card(page, 'WeChat').getByRole('img', { name: 'WeChat' }).waitFor();
  // The status is set once the code to scan is on the page, and set to confirmed before Continue
  // is pressed, so that the login finds the phone's consent when it goes on.
  weixin.login = { status: 'need_verifycode' };
  await page.getByLabel('Enter the number that your phone shows').fill('42');
  weixin.login = { status: 'confirmed' };
  await press(page, 'WeChat', 'Continue');
  await press(page, 'WeChat', 'Enable');
  await card(page, 'WeChat').getByText('Running').waitFor();
  expect(weixin.digits).toBe('42');

  await press(page, 'WeCom', 'Connect');
  await card(page, 'WeCom').getByRole('img', { name: 'WeCom' }).waitFor();
  wecom.isScanned = true;
  await press(page, 'WeCom', 'Enable');
  await card(page, 'WeCom').getByText('Running').waitFor();

  await press(page, 'Feishu', 'Create and authorize Feishu app');
  await card(page, 'Feishu').getByRole('link', { name: 'Open official authorization' }).waitFor();
  feishu.hasApp = true;
  await card(page, 'Feishu').getByRole('link', { name: 'Open official login page' }).waitFor();
  feishu.hasUser = true;
  await press(page, 'Feishu', 'I have completed login');
  await press(page, 'Feishu', 'Enable');
  await card(page, 'Feishu').getByText('Running').waitFor();

  // Giving up a new login must leave the connector running with the login it had.
  await press(page, 'Feishu', 'Log in again');
  await press(page, 'Feishu', 'Cancel');
  await card(page, 'Feishu').getByText('Running').waitFor();

  model.answerAlways('The tents are sold out.');
  wecom.refusal = { errcode: 60020, errmsg: 'not allowed to access from your ip' };
  wecom.say('c1', '@Agent ann Ridge 2 帐篷还有多少？Please answer in English, the whole group reads along');
  await card(page, 'WeCom').getByText('Connection and version management').click();
  await card(page, 'WeCom').getByText('Ridge 2').waitFor();
  await card(page, 'WeCom').getByText('ann · Chat c1 · @Agent ann').waitFor();
  await page.getByRole('button', { name: 'System 1', exact: true }).waitFor();
  // The refusal has to be lifted before the retry, or the second attempt would fail like the
  // first.
  wecom.refusal = null;
  await press(page, 'WeCom', 'Retry');
  await page.getByRole('dialog').getByRole('button', { name: 'Retry' }).press('Enter');
  await waitUntil(() => wecom.sent('c1').length === 1, 60_000);
  await card(page, 'WeCom').getByText('No pending messages or exceptions.').waitFor();

  wecom.isLoggedOut = true;
  await card(page, 'WeCom').getByText('The WeCom login has ended. Scan the code again').waitFor();
  await page.getByRole('button', { name: 'System 1', exact: true }).waitFor();
  // `isScanned` is still true from the first connection, so no scan is played here. The connector
  // also returns to Running without Enable being pressed again.
  await press(page, 'WeCom', 'Connect');
  await card(page, 'WeCom').getByText('Running').waitFor();
  // With nothing left to decide the count goes, and the exact name 'System' matches again instead
  // of 'System 1'.
  await page.getByRole('button', { name: 'System', exact: true }).waitFor();
  for (const name of ['WeChat', 'WeCom', 'Feishu']) {
    await press(page, name, 'Disable');
    await card(page, name).getByText('Stopped').waitFor();
    await press(page, name, 'Disconnect');
    await page.getByRole('dialog').getByRole('button', { name: 'Disconnect' }).press('Enter');
    await card(page, name).getByText('Not authorized').first().waitFor();
  }
  // The code is asked for until it is there.
  expect(workbench.problems.filter(problem => !problem.includes('404'))).toEqual([]);
});
