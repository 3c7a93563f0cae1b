/*
 * Checks how loosely worded answers become a verdict or the end of a step. Both readers split the
 * words at signs into phrases; a verdict may stand in whichever phrase, while the end of a step
 * has to be the first.
 */
import { expect, test } from 'vitest';
import { readStepEnd, readVerdict } from './verdicts.ts';

// `通过/驳回` matches both sides and gives null. In `驳回，修改后可通过` the second phrase isn't a pass, as
// that pattern must match from its beginning, so the refusal stands alone.
test.each([
  ['pass', '通过 pass PASS Passed approved Approved! **通过** ✅通过 [通过] 审核通过'.split(' ')],
  [
    'pass',
    ['通过，无需修改', 'pass (no objections)', 'Approved: reads well', 'I approve this', '通过 / pass'],
  ],
  [
    'fail',
    '驳回 不通过 未通过 拒绝 fail reject Rejected failed 驳回。 **驳回** `驳回` 审核不通过'.split(' '),
  ],
  ['fail', ['驳回，需要修改', 'not passed', 'Not approved yet', 'Rejected because of line 3', "didn't pass"]],
  [
    'fail',
    [
      '驳回，修改后可通过',
      'needs changes',
      'The letter was rejected',
      '需要修改第三句',
      'The letter does not pass',
    ],
  ],
  [
    null,
    ['', undefined, '通过/驳回', 'pass or fail', '通过，但需要修改', 'Approved, but fix line 3', 'fine'],
  ],
  [null, ['有条件通过', 'approved once line 3 is fixed', 'I read it twice', '不错']],
])('takes for %s what says so: %j', (verdict, wordings) => {
  expect(wordings.map(readVerdict)).toEqual(wordings.map(() => verdict));
});

test('reads how a step has ended through signs and markup, and guesses nothing', () => {
  const wordings = [
    'complete',
    '**Complete**',
    'done。',
    '✅ success (3 files)',
    'error',
    '`failed`',
    '已完成',
  ];
  const ends = ['complete', 'complete', 'complete', 'complete', 'error', 'error', 'complete'];
  expect(wordings.map(readStepEnd)).toEqual(ends);
  // The whole first phrase is looked up, so `not complete` isn't taken for `complete`.
  expect(['finished', 'not complete', '', undefined].map(readStepEnd)).toEqual([null, null, null, null]);
});
