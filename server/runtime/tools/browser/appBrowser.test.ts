/*
 * Calls the mini app tools by name as an agent does, and checks that each failure names its verb
 * and reason, with broken JSON reported ahead of an unknown app.
 */
import { expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import { initDb } from '../../../models/db.ts';

initDb();

test.each([
  ['act', { app_id: 'none', action_json: '{' }, /^Browser act failed: .*JSON/],
  ['act', { app_id: 'none', action_json: '{}' }, /^Browser act failed: Mini App not found: none$/],
  ['snapshot', { app_id: 'none' }, /^Browser snapshot failed: Mini App not found: none$/],
])('vnxapp_browser_%s says why %j does nothing', async (name, args, reason) => {
  expect(await agentTools().call(`vnxapp_browser_${name}`, args)).toMatch(reason);
});
