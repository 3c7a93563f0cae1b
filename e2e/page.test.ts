/*
 * Opens the workbench in a browser and checks its title and that no problems were collected.
 */
import { expect, test } from 'vitest';
import { openWorkbench } from '../testing/browser.ts';

test('the page opens without an error', async () => {
  await using workbench = await openWorkbench();
  expect(await workbench.page.title()).toBe('Vantrel');
  expect(workbench.problems).toEqual([]);
});
