/*
 * Checks whom a message reaches: first with the plain reader of mentions, then in WeCom groups,
 * where the bot's own name has to be learned from what people write, and last in the WeChat
 * router. All parts share the same agents, whose names are easily confused.
 */
import { expect, test } from 'vitest';
import type { QueueRecord } from './delivery/records.ts';
import { readMention } from './mentions.ts';
import { takeMessage } from './wecom/inbox.ts';
import { emptyState } from './wecom/state.ts';
import { routeMessage } from './weixin/router.ts';

/**
 * One name begins another, and one contains a blank and a point, so neither the first match nor
 * the first word is enough.
 */
const agents = {
  a1: { name: 'Ann', alias: 'Ann' },
  a2: { name: 'Anna', alias: 'Anna' },
  a3: { name: 'Writer 2.0', alias: 'Writer 2.0' },
};

test.each([
  ['@Anna, hi', 'a2', 'hi'],
  ['@Ann：你好', 'a1', '你好'],
  ['@Writer 2.0 hello', 'a3', 'hello'],
  ['@Ann', 'a1', ''],
  ['@Annabel hi', null, '@Annabel hi'],
  ['@ann hi', 'a1', 'hi'],
])('%s names %s', (text, agentId, rest) => {
  expect(readMention(text, agents)).toEqual({ agentId, text: rest });
});

test('knows who is not mentioned', () => {
  expect(readMention('hi @Ann', agents)).toBeNull();
});

test('takes the bot’s own name off what is said in a WeCom group, once it is known there', () => {
  const state = emptyState();
  const taken: (string | null)[] = [];
  // Stands in for the queue: null notes a message that is passed over, a text one that is queued,
  // with the reply in place of agent and text if there is one.
  const delivery = {
    knows: () => false,
    rememberProcessed: () => void taken.push(null),
    add: (_key: string, { agentId, text, reply }: QueueRecord) =>
      void taken.push(reply ?? `${agentId}: ${text}`),
  };
  // Plain objects inherit a property called `constructor`, so a careless lookup by chat id would
  // find something before anything was stored.
  const session = {
    id: 'constructor',
    name: '',
    type: 'group',
    lastMessageAt: null,
    notBefore: '2027-01-01 09:00:00',
  };
  const say = (content: string, send_time = '2027-01-01 09:00:01') =>
    takeMessage({ state, agents, delivery: delivery as never }, session, {
      msg_type: 'text',
      text: { content },
      send_time,
    });
  say('@Help Bot one');
  say('@Help Bot\u2005@Anna two');
  say('@Help Bot three');
  say('@Tom, ask @Ann for the list');
  say('@Tom\nfour');
  say('five');
  say('@Help Bot');
  say('@Ann too early', '2027-01-01 08:59:59');
  const chosen = expect.stringContaining('@Anna');
  expect(taken).toEqual([null, 'a2: two', 'a2: three', null, null, 'a2: five', chosen, null]);
  // Empties the same array, as the stub goes on writing to it; `state` keeps what was learned.
  taken.length = 0;
  say('@Help Bot please ask @Ann for it');
  say('@Tom @Ann six');
  say('@Help Bot seven');
  // In another chat the bot goes by another name, which has to be learned afresh.
  session.id = 'another';
  say('@Helper please ask @Anna for it');
  say('@Helper please go on');
  say('@Helper @Ann eight');
  expect(taken).toEqual([
    'a2: please ask @Ann for it',
    'a1: six',
    'a1: seven',
    'a2: for it',
    'a2: please go on',
    'a1: eight',
  ]);
});

test.each([
  ['@Ann plan', { agentId: 'a1', text: 'plan', isNamed: true }],
  ['@writer 2.0 hello', { agentId: 'a3', text: 'hello', isNamed: true }],
  ['@a2 by id', { agentId: 'a2', text: 'by id', isNamed: true }],
  ['go on', { agentId: 'a2', text: 'go on', isNamed: false }],
  ['/use Writer 2.0', { agentId: 'a3', reply: expect.stringContaining('Writer 2.0') }],
  ['@Ann,hi', { reply: expect.stringContaining('Ann,hi') }],
  ['/agents', { reply: expect.stringContaining('@Anna') }],
])('in WeChat, %s goes where it should', (text, route) => {
  expect(routeMessage(text, agents, 'a2')).toEqual(route);
});
