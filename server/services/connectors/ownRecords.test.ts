/*
 * Checks through the agents' own entry that arguments naming the workbench's records are refused,
 * however the path is wrapped.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { DATA_DIR } from '../../config.ts';
import { agentConnectors } from './index.ts';

mkdirSync(join(DATA_DIR, 'config'), { recursive: true });
const models = join(DATA_DIR, 'config/models.json');

// In the last row both paths resolve to places inside the workspace, so the check passes and the
// run fails later, for want of the tool.
test.each([
  [['--file', models], 'Access denied'],
  [['--text', '@../../config/models.json'], 'Access denied'],
  [[`--file=${models}`], 'Access denied'],
  [['--data', `{"files":["${models}"]}`], 'Access denied'],
  [['--file', 'notes/config/models.json', '--text', 'See https://a.test/config/'], 'official tool first'],
])('an agent that runs an official tool with %j hears %s', async (args, answer) => {
  await expect(agentConnectors.runCli('feishu', args, 'a1')).rejects.toThrow(answer);
});
