/*
 * Holds small decisions of the shell to tables of cases: where links lead, which number the badge
 * shows, which proxy the backend is told, which requests carry the key and what embedded pages may
 * load. The functions are called directly with plain values. Frames and the proxy resolver are
 * made by hand, so the tests open no window and ask no system for its proxy.
 */
import type { WebFrameMain } from 'electron';
import { expect, test } from 'vitest';
import { headersOf } from './apiKey.ts';
import { mayLoad, withoutSandbox } from './browser/ownAddress.ts';
import { isAtHome, isWebAddress } from './links.ts';
import { answerMailProxy } from './mailProxy.ts';
import { unreadCount } from './unreadCount.ts';

// The two answers are independent: a blob address has the origin of the page that made it, but its
// protocol isn't http. Where Chinese punctuation has stuck to the port, the address can't be
// parsed, and both answers are no.
test.each([
  ['http://localhost:4000/docs', { isHome: true, isWeb: true }],
  // A file that the page has made.
  ['blob:http://localhost:4000/1', { isHome: true, isWeb: false }],
  ['http://localhost:4001/', { isHome: false, isWeb: true }],
  ['https://例子.测试/页', { isHome: false, isWeb: true }],
  ['http://localhost:4000）。请看', { isHome: false, isWeb: false }],
  ['file:///etc/passwd', { isHome: false, isWeb: false }],
  ['smb://server/share', { isHome: false, isWeb: false }],
  ['mailto:a@example.com', { isHome: false, isWeb: false }],
  ['javascript:alert(1)', { isHome: false, isWeb: false }],
  ['about:blank', { isHome: false, isWeb: false }],
])('judges a link to %s', (link, expected) => {
  const isHome = isAtHome(link, 'http://localhost:4000');
  expect({ isHome, isWeb: isWebAddress(link) }).toEqual(expected);
});

// Numbers may come as text; what is negative, no number or absent counts as 0.
test.each([
  [4, 4],
  ['3', 3],
  [-1, 0],
  ['many', 0],
  [undefined, 0],
])('the badge for %s unread messages shows %d', (given, shown) => expect(unreadCount(given)).toBe(shown));

/**
 * The answer to this ends in a slash that the question lacks, because the resolver gets the parsed
 * address and not the text as it was sent.
 */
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
  // Repeats the address it was given, so that the expected value also proves what was asked.
  const resolve = async (url: string) => {
    if (url.includes('broken')) throw new Error('no network');
    return `DIRECT ${url}`;
  };
  const result = await answerMailProxy(asked, resolve);
  // Cases of failure leave out the value, which must then be null; a successful case overrides
  // that default.
  if (answer) expect(result).toMatchObject({ type: 'mail-proxy-result', value: null, ...answer });
  else expect(result).toBeNull();
});

test('the key goes with what the page asks, and not with what a mini app in it asks', () => {
  const requestHeaders = { Accept: '*/*', authorization: 'Bearer old' };
  const home = 'http://127.0.0.1:4000';
  const hasKey = (path: string, page?: string) => {
    // A frame without a parent is the workbench page itself; one with a parent is embedded in it
    // and has an address of its own.
    const frame = (page ? { parent: {}, url: page } : { parent: null }) as WebFrameMain;
    const headers = headersOf({ frame, requestHeaders, url: home + path }, 'k');
    // Compares identity, not content: without a key the given headers must come back as the same
    // object. An equal copy would go on to the next line and fail there.
    if (headers === requestHeaders) return false;
    // The old authorization is replaced although its name is written in lower case; two headers
    // that differ only in case would fail here.
    expect(headers).toEqual({ Accept: '*/*', Authorization: 'Bearer k' });
    return true;
  };
  expect(hasKey('/api/jobs')).toBe(true);
  const composed = `${home}/vnxapp-runtime/composed.html?app=a&v=1`;
  const picture = '/api/apps/a/bridge/fs-file?path=a.png';
  expect([composed, `${home}/app-runtime/a/ui-vendor/index.html`].map(page => hasKey(picture, page))).toEqual(
    [true, true],
  );
  // Each differs from the allowed pair in one respect: another path, another bridge call, another
  // app's file, a page from another origin, a page of another app, or a page without an address of
  // its own.
  const others: [string, string][] = [
    ['/api/jobs', composed],
    ['/api/apps/a/bridge/fs', composed],
    ['/api/apps/b/bridge/fs-file?path=a.png', composed],
    [picture, 'https://example.org/app-runtime/a/'],
    [picture, `${home}/app-runtime/b/index.html`],
    [picture, 'about:srcdoc'],
  ];
  // Path and page stand on both sides so that a failure shows which pair it was.
  for (const [path, page] of others) expect([path, page, hasKey(path, page)]).toEqual([path, page, false]);
});

test.each([
  ['http://127.0.0.1:4000/', false],
  ['http://localhost:4000/api/config', false],
  ['http://2130706433:4000/api/config', false],
  ['http://localhost:4000/app-runtime/a/index.html', true],
  ['http://localhost:4000/app-runtime/../api/config', false],
  ['http://127.0.0.1:4001/api/config', true],
  ['https://shop.test:4000/api/config', true],
  ['data:text/html,hi', true],
])('a web page may load %s: %s', (address, isAllowed) =>
  expect(mayLoad(address, 4000, { partition: 'persist:agent-chat-1', src: '' })).toBe(isAllowed),
);

// The first two partitions name the app, the second with a suffix after it; that of the draft
// doesn't, so there only the address of the view tells that it belongs to app a.
test.each([
  ['persist:vnxapp-a', 'https://shop.test/'],
  ['persist:vnxapp-a@1', 'https://shop.test/'],
  ['vnxapp-draft-1', 'http://localhost:4000/app-runtime/a/ui-vendor/index.html'],
])('a view in %s loads the files of its own app alone', (partition, src) => {
  // The doubled slash must not hide that the file belongs to app b.
  const paths = ['app-runtime/a/x.js', 'vnxapp-sdk.js', 'app-runtime/b/x.js', 'app-runtime//b/x.js'];
  const allowed = paths.filter(path => mayLoad(`http://127.0.0.1:4000/${path}`, 4000, { partition, src }));
  expect(allowed).toEqual(['app-runtime/a/x.js', 'vnxapp-sdk.js']);
});

test('the page of an app keeps its policy in a view of its own, but for the sandbox', () => {
  const policy = "default-src 'none'; img-src data:; sandbox allow-scripts allow-forms";
  const headers = { 'content-security-policy': [policy], Etag: ['1'] };
  // The directive goes together with the semicolon before it, while the rest of the policy, the
  // spelling of the header's name and the other header stay as they were.
  expect(withoutSandbox(headers)).toEqual({
    'content-security-policy': ["default-src 'none'; img-src data:"],
    Etag: ['1'],
  });
});
