import type { WebFrameMain } from 'electron';
import { expect, test } from 'vitest';
import { headersOf } from './apiKey.ts';
import { judgeLink } from './links.ts';
import { answerMailProxy } from './mailProxy.ts';
import { unreadCount } from './unreadCount.ts';

test.each([
  ['http://localhost:4000/docs', 'workbench'],
  ['http://localhost:4001/', 'outside'],
  ['https://example.com/a?b#c', 'outside'],
  ['https://例子.测试/页', 'outside'],
  ['http://localhost:4000）。请看', 'nowhere'],
  ['file:///etc/passwd', 'nowhere'],
  ['smb://server/share', 'nowhere'],
  ['mailto:a@example.com', 'nowhere'],
  ['javascript:alert(1)', 'nowhere'],
  ['about:blank', 'nowhere'],
])('a link to %s leads to: %s', (link, where) => {
  expect(judgeLink(link, 'http://localhost:4000')).toBe(where);
});

test.each([
  [4, 4],
  ['3', 3],
  [-1, 0],
  ['many', 0],
  [undefined, 0],
])('the badge for %s unread messages shows %d', (given, shown) => expect(unreadCount(given)).toBe(shown));

const question = { type: 'mail-proxy', requestId: 'r', operation: 'resolve', value: 'https://imap.test:993' };
test.each<[string, object, object | null]>([
  ['a mail server', question, { value: 'DIRECT https://imap.test:993/', error: null }],
  ['an open connection', { ...question, value: 'http://imap.test' }, { error: '系统代理解析失败' }],
  ['no address', { ...question, value: 'imap.test' }, { error: '系统代理解析失败' }],
  ['a broken system', { ...question, value: 'https://broken.test' }, { error: '系统代理解析失败' }],
  ['something else', { ...question, operation: 'set' }, { error: '邮件代理请求格式无效' }],
  ['too long an id', { ...question, requestId: 'r'.repeat(101) }, { error: '邮件代理请求格式无效' }],
  ['nothing', { type: 'other' }, null],
])('tells the backend the proxy for %s', async (_, asked, answer) => {
  const resolve = async (url: string) => {
    if (url.includes('broken')) throw new Error('no network');
    return `DIRECT ${url}`;
  };
  const result = await answerMailProxy(asked, resolve);
  if (answer) expect(result).toMatchObject({ type: 'mail-proxy-result', value: null, ...answer });
  else expect(result).toBeNull();
});

test('the key goes with what the page asks, and not with what a mini app in it asks', () => {
  const requestHeaders = { Accept: '*/*', authorization: 'Bearer old' };
  const [page, app] = [{ parent: null }, { parent: {} }] as WebFrameMain[];
  expect(headersOf({ frame: page, requestHeaders }, 'k')).toEqual({
    Accept: '*/*',
    Authorization: 'Bearer k',
  });
  expect(headersOf({ frame: app, requestHeaders }, 'k')).toBe(requestHeaders);
});
