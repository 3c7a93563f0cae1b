import { expect, test } from 'vitest';
import { readReport } from './report.ts';

test.each<[string, ReturnType<typeof readReport>]>([
  [
    'Done.\n[NODE_CLOSE e1]\nstatus: complete\nmessage:  All  \nmessage: no',
    { status: 'complete', message: 'All' },
  ],
  ['[NODE_CLOSE e1]\n\n  status:error', { status: 'error', message: '' }],
  ['status: complete\n[NODE_CLOSE e1]\nmessage: All', null],
  // Copied as it was asked for.
  ['[NODE_CLOSE e1]\nstatus: complete | error\nmessage: <收尾结果>', null],
  ['[NODE_CLOSE e1]\nStatus: complete', null],
  ['[NODE_CLOSE e2]\nstatus: complete\n[NODE_CLOSE e1]\nstatus: complete', null],
])('%j is read as %j', (reply, report) => {
  expect(readReport(reply, 'e1')).toEqual(report);
});
