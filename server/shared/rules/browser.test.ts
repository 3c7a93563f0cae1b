/*
 * Pins which chat ids may have a browser and how the storage partition of an app is named.
 */
import { expect, test } from 'vitest';
import { appPartitionFor, canHaveBrowser } from './browser.ts';

// After the prefix come one letter or digit and at most 180 further characters, so 180 times b
// passes and 181 fails.
test.each([
  ['p2p-CrewAI:agent-001', true],
  ['crew-crew-20270101-120000-3f9a1c', true],
  [`p2p-a${'b'.repeat(180)}`, true],
  [`p2p-a${'b'.repeat(181)}`, false],
  ['p2p-', false],
  ['p2p-:a', false],
  ['p2p-作者', false],
  ['system-notifications', false],
  ['p2p-a/../b', false],
])('whether the chat %s can have a browser: %s', (chatId, can) => expect(canHaveBrowser(chatId)).toBe(can));

test('the first app of an id keeps its data under that', () => {
  expect(appPartitionFor('job-1', '', 0)).toBe('persist:vnxapp-job-1');
});

// Generation 2 marks only the lasting partition, not that of a draft.
test.each([
  ['job-1', undefined, 'persist:vnxapp-job-1@2'],
  ['job-1', 'd'.repeat(80), `vnxapp-draft-${'d'.repeat(80)}`],
  ['job-1', 'd'.repeat(81), 'Invalid app draft scope'],
  ['a/b', undefined, 'Invalid app browser scope'],
])('the app %s, draft %s, keeps its data in %s', (appId, draft, partition) => {
  const partitionOf = () => {
    try {
      return appPartitionFor(appId, draft, 2);
    } catch (error) {
      // Turns a refusal into its message, so one table covers names and errors.
      return (error as Error).message;
    }
  };
  expect(partitionOf()).toBe(partition);
});
