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
    normalizedSubject: '',
    threadId: null,
    ...more,
  };
}

const groups = (...messages: ThreadedMessage[]): string[] =>
  groupMessages('a', messages).map(thread => thread.messages.map(({ id }) => id).join(' '));
const ids = (...messages: ThreadedMessage[]): string[] => groupMessages('a', messages).map(({ id }) => id);
const about = (subject: string) => ({ normalizedSubject: subject });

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
  [
    'messages that cite nothing go by their subject',
    [
      message('a', '', about('plan')),
      message('b', 'gone', about('plan')),
      message('c', '', about('plan')),
      message('d'),
    ],
    ['a c', 'b'].concat('d'),
  ],
  ['a late parent joins two threads', [message('a', 'p'), message('b', 'q'), message('p', 'q')], ['a b p']],
])('%s', (_name, messages, expected) => expect(groups(...messages)).toEqual(expected));

test('a thread keeps its id when it grows at either end', () => {
  const [first] = ids(message('b', 'a'));
  expect(first).toBe(idOf('thread', 'a', 'b'));
  const known = { threadId: first };
  expect(ids(message('a'), message('b', 'a', known), message('c', 'b'))).toEqual([first]);
});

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
