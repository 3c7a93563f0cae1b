// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import { writeTeamWork } from '../../server/shared/rules/messages/agentPrompts.ts';
import { setClientLocale } from '../shared/i18n.ts';
import { useBoardStore } from '../shared/stores/board.ts';
import { describeCloseout, describeWake, wordsOfWake } from './wakes.ts';

// The expected texts below are the English ones, so the locale is set before any test runs.
setClientLocale('en-US');
setActivePinia(createPinia());
// describeWake looks job ids up on the board: with this job there, the event's "j1" becomes
// "Report".
Object.assign(useBoardStore(), { jobs: [{ id: 'j1', title: 'Report' }] });

const HEADER =
  '[本回合由钩子「Tell me」自动唤醒（hookId: h1）。注意：不要在本回合注册与该触发器相同的触发器，避免循环。]';
const KNOWLEDGE = '[MANDATORY KNOWLEDGE]\n请根据环节职责验收产出\n[/MANDATORY KNOWLEDGE]';

// The cut-off data is no valid JSON, yet its complete "jobId" pair is still found by pattern,
// while "x" is not among the keys looked for. Of four mails three are named and an ellipsis stands
// for the rest; the note about going on after an interruption shows up in no field. Waiting rows
// make describeWake return early, so both the trigger's name and the event stay empty.
test.each([
  ['by the clock', `${HEADER}\n\nWrite it`, { name: 'Tell me', instruction: 'Write it', cause: '' }],
  [
    'by an event whose data is cut off',
    `${HEADER}\n\nLook\n\n[触发事件] workflow_completed\n{\n  "jobId": "j1",\n  "x": "…(truncated)`,
    { name: 'Tell me', instruction: 'Look', cause: 'A job is complete · Report' },
  ],
  [
    'by several mails, once more',
    `${HEADER}\n\nLook\n\n[触发事件] mail_message_received\n自上次唤醒以来共有 4 项。\n${[1, 2, 3, 4].map(n => `- “Order ${n} · Li” accountId=a messageId=m`).join('\n')}\n\n[接着上次] 程序在你处理途中结束了，所以再次唤醒你。先核对现在的情况，再接着做完；已经做过的不要重复。\n上次还没有做任何改动。`,
    {
      name: 'Tell me',
      instruction: 'Look',
      cause: 'New mail · Order 1 · Order 2 · Order 3 · …',
    },
  ],
  [
    'for rows of a table',
    `${HEADER}\n\n你值守的节点《Sales》里的表《Orders》有待处理行。调用 claim_table_rows\n\n[触发事件] table_updated\n{}\n\n---\n\n${KNOWLEDGE}\n`,
    { name: '', instruction: 'New rows of “Orders” wait for “Sales”', cause: '' },
  ],
])('tells in the words of the user that an agent was woken %s', (_, text, wake) => {
  expect(describeWake(text)).toEqual(wake);
});

test('tells what result an agent is to take over, and nothing that is for the agent', () => {
  // The output holds a blank line of its own, so it must not end at the first one, but before the
  // knowledge block. The unknown pipeline and the description of the business are left out of the
  // place.
  const text = `[业务环节收尾任务]\n\n业务：Shop——Sells chairs\n链路：未知\n环节：Sales\n原执行状态：completed\n最终业务产出：\nTwo\n\nlines\n\n${KNOWLEDGE}\n请根据环节职责验收产出，推进业务状态`;
  expect(wordsOfWake(text)).toBe('Take over the result of a run · Shop › Sales');
  expect(describeCloseout(text)).toEqual({
    place: 'Shop › Sales',
    state: 'completed',
    output: 'Two\n\nlines',
  });
});

test('shows of work for a team the row that it is about, also where the text is cut off', () => {
  // Strings and numbers are joined and null is skipped, which gives "Order 17 · 12".
  const row = { id: 'r1', values: { a: 'Order 17', b: 12, c: null } };
  const text = writeTeamWork({ requestId: 'q', actionKey: 'translate', input: { vars: {} }, row });
  // Cut after 60 characters, the text still counts as team work but yields an empty row, not null.
  // wordsOfWake filters that out, so no separator dangles behind the title.
  expect([text, text.slice(0, 60)].map(wordsOfWake)).toEqual([
    'Work that a colleague has asked for · Order 17 · 12',
    'Work that a colleague has asked for',
  ]);
});
