/*
 * Checks the two readers of an agent's reply. `parseWorkflowReply` takes the ids from the first
 * marker and the fields from the lines behind it, while `readableReply` keeps what people should
 * see: the text before the marker, then the message and other plain lines. Both sort the lines
 * behind a marker by the same rules, so a change to these shows in both tables.
 */
import { expect, test } from 'vitest';
import { parseWorkflowReply, readableReply } from './workflowReply.ts';

const RUN = '0f1e2d3c-aaaa-4bbb-8ccc-0123456789ab';

// A status before the marker doesn't count, and a line behind another key, such as `lost`, belongs
// to no message. `Status: the order is paid` stays in the message because a status was found
// before and this value names no end of a step; `- Next: call Ada` stays because its value holds a
// space.
test.each([
  ['no marker', 'All done.\nstatus: complete', { isWorkflow: false }],
  ['other words in brackets', '[WORKFLOWS job-1]', { isWorkflow: false }],
  ['an empty marker', '[WORKFLOW]', { isWorkflow: true }],
  [
    'lines before and behind the marker',
    `status: error\n[WORKFLOW job-${RUN} step-2 execution-${RUN}]\nSTATUS: Complete\nmessage: First\n\n  second\nreview = 通过\nlost`,
    {
      isWorkflow: true,
      jobId: RUN,
      stepId: '2',
      executionId: RUN,
      status: 'Complete',
      review: '通过',
      message: 'First\n  second',
    },
  ],
  [
    'loosely written values',
    `[WORKFLOW JOB = "a_1" step 3]\r\nstatus: complete\r\nnext: 2\r\nnext: 3\r\n`,
    { isWorkflow: true, jobId: 'a_1', stepId: '3', status: 'complete', next: '3' },
  ],
  [
    'an id that holds the words of the marker',
    '[WORKFLOW job-two-step-execution-plan step-1]',
    { isWorkflow: true, jobId: 'two-step-execution-plan', stepId: '1' },
  ],
  [
    'keys in markup and behind full-width colons',
    '[WORKFLOW job-1]\n**status**: complete\n- **Review：** 驳回\n`next`：2\n**message:** **Two** faults',
    {
      isWorkflow: true,
      jobId: '1',
      status: 'complete',
      review: '驳回',
      next: '2',
      message: '**Two** faults',
    },
  ],
  [
    'a message with lines that only look like keys',
    '[WORKFLOW job-1]\nstatus: complete\nmessage: See below\nnote: kept\nStatus: the order is paid\n- Next: call Ada',
    {
      isWorkflow: true,
      jobId: '1',
      status: 'complete',
      message: 'See below\nnote: kept\nStatus: the order is paid\n- Next: call Ada',
    },
  ],
  ['a colon in the marker', '[WORKFLOW job: 1]', { isWorkflow: true }],
  ['the first of two markers', '[WORKFLOW job-1]\n[WORKFLOW job-2]', { isWorkflow: true, jobId: '1' }],
])('reads %s', (_, text, reply) => {
  expect(parseWorkflowReply(text)).toEqual(reply);
});

// Unlike the parsed message, the shown one keeps its empty lines. Three fences before a marker
// mean that it stands in an open block, so the last of them goes, and so does the closing one
// behind it; two fences are a finished block and stay. A marker without its closing bracket is cut
// up to the end of the text.
test.each([
  ['a reply without a marker', 'status: complete\nmessage: hello', 'status: complete\nmessage: hello'],
  [
    'text and message',
    'Three rows.\n\n[WORKFLOW job-1 step-1]\nstatus: complete\nreview: 通过\nmessage: First\n\n- second',
    'Three rows.\n\nFirst\n\n- second',
  ],
  ['a marker alone', '[WORKFLOW job-1 step-1]\nstatus: complete', ''],
  [
    'what is written behind the marker',
    'Done. [WORKFLOW job-1]\nstatus: complete\n\nSee `a.csv`.\n[WORKFLOW job-1]',
    'Done.\n\nSee `a.csv`.',
  ],
  [
    'a marker in a block of code',
    '```js\na()\n```\n\n```text\n[WORKFLOW job-1]\nstatus: complete\nmessage: Done\n```',
    '```js\na()\n```\n\nDone',
  ],
  ['a marker behind code', '```\na()\n```\n[WORKFLOW job-1]\nstatus: complete', '```\na()\n```'],
  ['what became of a run', 'Read.\n[NODE_CLOSE 8f]\nstatus: complete\nmessage: Sold', 'Read.\n\nSold'],
  ['a marker that still arrives', 'Three rows.\n[WORKFLOW job-8f3c', 'Three rows.'],
])('shows the user %s', (_, reply, shown) => {
  expect(readableReply(reply)).toBe(shown);
});
