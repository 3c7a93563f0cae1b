/*
 * Drives a timeline through the calls a turn makes and compares the segments left in it, mostly in
 * a short text form. Covered are broken streams, failure, the end of a turn, repeated tool calls
 * and notices. The helpers share one timeline and one clock, both set anew before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import type { TurnNotification } from '../../../runtime/session/types.ts';
import { createTimeline, type Timeline } from './timeline.ts';

let clock = 0;
let timeline: Timeline;
beforeEach(() => {
  clock = 0;
  // The closure reads the variable at each call, so a test moves time on by assigning to `clock`.
  timeline = createTimeline(() => clock);
});

/** The timeline in short: greyed text in parentheses, open things with a question mark. */
const shown = () =>
  timeline.segments.map(segment => {
    switch (segment.type) {
      case 'text':
      case 'reasoning':
        return segment.stale ? `(${segment.text})` : segment.text;
      case 'tool':
        return `${segment.name}${segment.pending ? '?' : segment.ms === null ? '…' : segment.ok ? '' : '!'}`;
      case 'status':
        return `retry ${segment.attempt}${segment.pending ? '?' : segment.ok ? '' : '!'}`;
      default:
        return `note ${segment.id}${segment.pending ? '?' : ''}`;
    }
  });
const retry = (attempt: number, hasPartial = true) =>
  timeline.retry({ attempt, maxAttempt: 9, delayMs: 1000, hasPartial });

test('replaces what a broken stream had written once the model is back', () => {
  timeline.write('text', 'Done with the first step.');
  timeline.startTool('read_file', {});
  timeline.finishTool('read_file', true, 'ok');
  timeline.write('text', 'Half a sen');
  timeline.announceTool('write_file');
  // Going back from the end, this marks the pending tool and the text as stale, and stops at
  // `read_file`, which has finished.
  retry(1);
  expect(shown()).toEqual([
    'Done with the first step.',
    'read_file',
    '(Half a sen)',
    'write_file?',
    'retry 1?',
  ]);
  clock = 700;
  // The status still pending is updated instead of a second one being added, so its time runs from
  // the first attempt: 700 - 0 = 700 ms.
  retry(2, false);
  timeline.write('text', 'A whole sentence.');
  expect(shown()).toEqual(['Done with the first step.', 'read_file', 'retry 2', 'A whole sentence.']);
  expect(timeline.segments[2]).toMatchObject({ ms: 700, ok: true });
});

test('keeps what was written when the model does not come back', () => {
  timeline.write('text', 'Half a sen');
  retry(1);
  timeline.fail();
  expect(shown()).toEqual(['Half a sen', 'retry 1!']);
  timeline.announceTool('write_file');
  timeline.fail();
  expect(shown()).toEqual(['Half a sen', 'retry 1!', 'write_file!']);
});

test('forgets tools that were announced but never ran', () => {
  timeline.announceTool('read_file');
  // A pending tool goes stale even when there is no partial text; the next write then removes it.
  retry(1, false);
  timeline.write('text', 'No file is needed.');
  expect(shown()).toEqual(['retry 1', 'No file is needed.']);
  timeline.announceTool('write_file');
  timeline.finish();
  expect(shown()).toEqual(['retry 1', 'No file is needed.']);
});

test('gives each of several calls of one tool its own result', () => {
  for (const name of ['search', 'read', 'search']) timeline.announceTool(name);
  for (const [name, query] of [
    ['search', 1],
    ['read', 2],
    ['search', 3],
  ] as const) {
    timeline.startTool(name, { query });
    // In the first round both `search` calls are unfinished; the result goes to the one that has
    // started, not to the later one that is only announced.
    timeline.finishTool(name, true, `result ${query}`);
  }
  expect(timeline.segments.map(segment => 'params' in segment && [segment.params, segment.result])).toEqual([
    [{ query: 1 }, 'result 1'],
    [{ query: 2 }, 'result 2'],
    [{ query: 3 }, 'result 3'],
  ]);
});

test('shows a notice until it is withdrawn, and a tool that is announced twice once', () => {
  const notice = (id: string) =>
    ({ id, kind: 'trigger', timestamp: '', text: '', pending: true }) as TurnNotification;
  timeline.notify(notice('a'));
  timeline.notify(notice('b'));
  timeline.markRead('a');
  // `a` has been read by now, so withdrawing it changes nothing, while the unread `b` goes.
  timeline.withdraw('a');
  timeline.withdraw('b');
  timeline.announceTool('read');
  timeline.announceTool('read');
  expect(shown()).toEqual(['note a', 'read?']);
});
