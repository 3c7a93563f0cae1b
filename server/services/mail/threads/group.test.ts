/*
 * Checks which messages groupMessages puts together and which ids the threads get. The helpers
 * build messages with account 'a' in mind, and the results are cut down to what a table of cases
 * can show: the members of each thread, or the thread ids alone. Nothing sorts the input, so the
 * order of the arguments stands for the order by date that groupMessages expects.
 */
import { expect, test } from 'vitest';
import { idOf } from '../ids.ts';
import { groupMessages, type ThreadedMessage } from './group.ts';

/** A message by its name; it cites others by theirs. */
function message(name: string, cites = '', more: Partial<ThreadedMessage> = {}): ThreadedMessage {
  return {
    id: name,
    messageKey: name,
    rfcMessageId: `<${name}@X>`,
    references: cites
      .split(' ')
      .filter(Boolean)
      .map(id => `<${id}@x>`),
    subject: '',
    date: '2026-03-01T10:00:00.000Z',
    authors: [],
    recipients: [],
    threadId: null,
    ...more,
  };
}

/** A letter such as "bob>ann Re: Plan", on a day of March. */
function letter(name: string, text: string, day = 1, cites = ''): ThreadedMessage {
  // A text of another shape gives empty parts instead of an error, so a mistyped letter shows up
  // only as a wrong grouping.
  const [, author = '', recipients = '', subject = ''] = /^(\w+)>([\w,]+) (.*)$/.exec(text) ?? [];
  return message(name, cites, {
    subject,
    date: new Date(Date.UTC(2026, 2, day)).toISOString(),
    authors: [author],
    recipients: recipients.split(','),
  });
}

const groups = (...messages: ThreadedMessage[]): string[] =>
  groupMessages('a', messages).map(thread => thread.messages.map(({ id }) => id).join(' '));
const ids = (...messages: ThreadedMessage[]): string[] => groupMessages('a', messages).map(({ id }) => id);

// In the last case a waits for p and b for q. When p comes, a is already joined to it, and citing
// q as b does brings b in too.
test.each([
  [
    'replies join what they answer',
    [message('a'), message('b', 'a'), message('c'), message('d', 'b')],
    ['a b d', 'c'],
  ],
  [
    'answers to something unknown belong together',
    [message('a', 'gone'), message('b'), message('c', 'gone')],
    ['a c', 'b'],
  ],
  ['a late parent joins two threads', [message('a', 'p'), message('b', 'q'), message('p', 'q')], ['a b p']],
])('%s', (_name, messages, expected) => expect(groups(...messages)).toEqual(expected));

// Day 1 to day 29 is exactly 28 days, which still counts; day 30 is one too many. In the first
// case c goes from ann to cy, so only a mail from cy to ann can be what it answers: b, not a.
test.each([
  [
    'two customers with the same subject each have their own',
    [letter('a', 'bob>ann Invoice'), letter('b', 'cy>ann Invoice'), letter('c', 'ann>cy Re: Invoice')],
    ['a', 'b c'],
  ],
  [
    'an exchange without references stays together',
    [letter('a', 'bob>ann,cy 合同'), letter('b', 'ann>bob 回复：合同'), letter('c', 'bob>ann 答复: 合同')],
    ['a b c'],
  ],
  ['reports are no answers', [letter('a', 'bob>ann Report'), letter('b', 'bob>ann Report')], ['a', 'b']],
  ['nor is a forward', [letter('a', 'bob>ann Plan'), letter('b', 'ann>bob Fwd: Plan')], ['a', 'b']],
  [
    'an answer to others isn’t one',
    [letter('a', 'bob>cy Plan'), letter('b', 'ann>bob Re: Plan')],
    ['a', 'b'],
  ],
  ['four weeks', [letter('a', 'bob>ann Plan'), letter('b', 'ann>bob Re: Plan', 29)], ['a b']],
  ['more than four weeks', [letter('a', 'bob>ann Plan'), letter('b', 'ann>bob Re: Plan', 30)], ['a', 'b']],
  [
    'references say more than a subject',
    [letter('a', 'bob>ann Plan'), letter('b', 'ann>bob Re: Plan', 1, 'gone')],
    ['a', 'b'],
  ],
])('by subject: %s', (_name, messages, expected) => expect(groups(...messages)).toEqual(expected));

// With a in front, the name made from the first message would change. The id that b has stored
// wins over it.
test('a thread keeps its id when it grows at either end', () => {
  const [first] = ids(message('b', 'a'));
  expect(first).toBe(idOf('thread', 'a', 'b'));
  const known = { threadId: first };
  expect(ids(message('a'), message('b', 'a', known), message('c', 'b'))).toEqual([first]);
});

// The first part takes the stored id. That id is also the one b's own key gives, so b has to fall
// back to a third choice, while c gets a fresh one from its key.
test('every part of a broken thread has an id of its own', () => {
  const threadId = idOf('thread', 'a', 'b');
  const parts = ids(
    message('a', '', { threadId }),
    message('b', '', { threadId }),
    message('c', '', { threadId }),
  );
  expect(parts[0]).toBe(threadId);
  expect(new Set(parts).size).toBe(3);
});
