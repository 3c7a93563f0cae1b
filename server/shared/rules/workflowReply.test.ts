/*
 * Feeds whole replies to the parser and compares all that it returns, so a member that was read by
 * mistake fails a case as surely as a missing one.
 */
import { expect, test } from 'vitest';
import { parseWorkflowReply } from './workflowReply.ts';

const RUN = '0f1e2d3c-aaaa-4bbb-8ccc-0123456789ab';

// In the long case, `status: error` stands before the marker and doesn't count, `STATUS` is read
// like `status`, and the message goes on over the next line without the blank one between. `lost`
// follows a finished value and belongs to nothing. Where a key comes twice, the later value stays:
// `next` is 3.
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
    'keys that are no keys',
    '[WORKFLOW job-1]\n**status**: complete\nstatus：complete\nmessage:\nSee below\nnote: kept',
    { isWorkflow: true, jobId: '1', message: 'See below\nnote: kept' },
  ],
  ['a colon in the marker', '[WORKFLOW job: 1]', { isWorkflow: true }],
  ['the first of two markers', '[WORKFLOW job-1]\n[WORKFLOW job-2]', { isWorkflow: true, jobId: '1' }],
])('reads %s', (_, text, reply) => {
  expect(parseWorkflowReply(text)).toEqual(reply);
});
