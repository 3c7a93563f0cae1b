/*
 * Checks which messages get a row and in what order: questions from a chat platform move down to
 * their answers, and a reply that wrote to another agent replaces the separate note of it. Small
 * builders make the messages, and the results are compared as short strings.
 */
import { expect, test } from 'vitest';
import { type ChatMessage, createMessage } from '../store/records.ts';
import { visibleMessages } from './visibleMessages.ts';

/**
 * The prefix in `agentId` is missing from a note's `agentFrom`, so the cases pass only if ids are
 * matched by `isSameAgent`, not by equality.
 */
const reply = (agentId: string, tool?: string) =>
  createMessage({
    sender: agentId,
    agentId: `CrewAI:${agentId}`,
    text: tool ? 'asked' : 'answer',
    segments: tool
      ? [{ type: 'tool', name: tool, params: {}, ms: 1, ok: true, result: '', pending: false }]
      : [],
  });
const note = (agentFrom: string) =>
  createMessage({ sender: agentFrom, kind: 'agent_msg', agentFrom, agentTo: 'zoe', text: 'note' });
const asks = (agentId: string) => reply(agentId, 'send_agent_message');

test('what others have asked stands above its answer', () => {
  const ask = (taskId: string) =>
    createMessage({ sender: 'user', kind: 'connector_message', taskId, text: `${taskId}?` });
  const answer = (taskId: string) => Object.assign(reply('iris'), { taskId, text: `${taskId}!` });
  // Question c has no answer and keeps its place, while a and b move down to a! and b!.
  const messages = [ask('a'), ask('b'), ask('c'), answer('a'), answer('b')];
  expect(visibleMessages(messages).map(({ text }) => text)).toEqual(['c?', 'a?', 'a!', 'b?', 'b!']);
});

test.each<[string, ChatMessage[], string[]]>([
  ['the note that follows the reply', [asks('iris'), note('iris')], ['iris: asked']],
  ['the note that came first', [note('iris'), reply('max'), asks('iris')], ['iris: asked', 'max: answer']],
  ['no note of somebody else', [asks('iris'), note('max')], ['iris: asked', 'max: note']],
  ['no note when it used another tool', [note('iris'), reply('iris', 'x')], ['iris: note', 'iris: asked']],
])('a reply stands for %s', (_, messages, shown) => {
  expect(visibleMessages(messages).map(({ sender, text }) => `${sender}: ${text}`)).toEqual(shown);
});
