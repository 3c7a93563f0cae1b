/*
 * Runs the web_search tool against a local HTTP server whose path decides how it answers, and
 * checks both the text the tool returns and the requests that arrived. A test saves its sources
 * with configure, calls search, then reads the answer and the shared list of requests, which is
 * emptied before each test. The closing table sends nothing: it inspects the requests that
 * buildSearchRequest makes for different providers. Sources must be built inside the tests, since
 * the address of the server is known only once it listens.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { agentTools } from '../../../../testing/agentTools.ts';
import type { SearchSource, WebSearchSettings } from '../../../shared/records/runtime.ts';
import { saveRuntime } from '../../../storage/settings/index.ts';
import { buildSearchRequest } from './request.ts';

const { call } = agentTools({ tools: ['web_search'] });
const search = (query = 'x') => call('web_search', { query });

/**
 * In order of arrival; a redirect that is followed adds an entry of its own.
 */
let requests: { req: IncomingMessage; body: string }[] = [];
const server = createServer(async (req, res) => {
  // The body is read to its end before anything is answered, so a test that has its answer finds
  // the whole body here.
  requests.push({ req, body: Buffer.concat(await Array.fromAsync(req)).toString() });
  const { pathname } = new URL(req.url!, 'http://search.test');
  if (pathname === '/busy') res.writeHead(429).end();
  else if (pathname === '/page') res.end('<html>key=secret</html>');
  else if (pathname === '/none') res.end('{}');
  else if (pathname === '/endless') sendWithoutEnd(res);
  else if (pathname === '/moved') res.writeHead(307, { location: '/' }).end();
  else if (pathname === '/elsewhere')
    res.writeHead(302, { location: base.replace('127.0.0.1', 'localhost') }).end();
  else res.end(JSON.stringify({ web: { results: ['a', 'b', 'c'].map(result) } }));
});
/**
 * Writes pieces of 256 KiB until the buffer is full, and goes on at each drain. Only the client
 * can end this, by closing the connection, which sets destroyed.
 */
function sendWithoutEnd(res: ServerResponse): void {
  const piece = Buffer.alloc(256 * 1024, 'x');
  const send = () => {
    while (!res.destroyed && res.write(piece));
  };
  res.on('drain', send);
  send();
}
const result = (name: string) => ({ title: name, url: `http://${name}.test`, description: `About ${name}` });

let base: string;
beforeAll(async () => {
  // Port 0 lets the system choose a free one, which is then read from the address.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());
beforeEach(() => {
  requests = [];
});

/**
 * What is given in more wins, even over the url made from the path.
 */
const source = (path: string, more: Partial<SearchSource> = {}): SearchSource => ({
  id: 's1',
  provider: 'custom',
  url: base + path,
  ...more,
});
const configure = (settings: WebSearchSettings) => saveRuntime({ webSearch: { enabled: true, ...settings } });

test('without a source that may be asked the tool says what is missing', async () => {
  saveRuntime({});
  expect(await search()).toBe(
    'Web search is not configured. Please ask the admin to configure a search endpoint in Settings.',
  );
  configure({ sources: [source('/', { enabled: false })] });
  expect(await search()).toBe('Web search is not configured. Please add a search source in Settings.');
});

test('results are numbered, and their number is limited', async () => {
  // The server sends three results, so a limit of 2 has to drop c.
  configure({ maxResults: 2, sources: [source('/?q={query}')] });
  expect(await search('a "b"&c')).toBe(
    '1. a\n   http://a.test\n   About a\n\n2. b\n   http://b.test\n   About b',
  );
  // An & that wasn't encoded would end q early, at 'a "b"'.
  expect(new URL(requests[0]!.req.url!, base).searchParams.get('q')).toBe('a "b"&c');
});

test('the next source is asked when one fails, unless that is switched off', async () => {
  const sources = [
    source('/busy', { name: 'First' }),
    source('/none', { id: 's2', method: 'POST' }),
    source('/', { name: 'Third' }),
  ];
  configure({ sources });
  // The first source fails with 429. The second answers {}, which counts as an answer without
  // results, so the third isn't asked. Having no name, the second is called by its id.
  expect(await search('say "hi"\n$&')).toBe('[Via s2]\nNo results found.');
  // The quotes and the line break must be escaped for the body to stay JSON, and $& would become
  // the matched text in a plain string replace.
  expect(JSON.parse(requests[1]!.body)).toEqual({ query: 'say "hi"\n$&' });
  configure({ sources, fallbackEnabled: false });
  expect(await search()).toBe('Web search failed (First): HTTP 429');
});

test('an answer without end is given up, and a key follows no redirect to another host', async () => {
  const ask = async (path: string, more?: Partial<SearchSource>) => {
    configure({ maxResults: 1, sources: [source(path, more)] });
    return search();
  };
  const withKey = { authType: 'header', authKey: 'x-key', apiKey: 'secret' };
  expect(await ask('/endless')).toContain('the answer is larger than any search result');
  // A 307 keeps method and body, and the host stays the same, so the key goes along.
  expect(await ask('/moved', { ...withKey, method: 'POST' })).toContain('1. a');
  expect(requests.at(-1)).toMatchObject({ req: { headers: { 'x-key': 'secret' } }, body: '{"query": "x"}' });
  // The same server under another host name: without a key, this redirect is followed.
  expect(await ask('/elsewhere')).toContain('1. a');
  requests = [];
  expect(await ask('/elsewhere', withKey)).toMatch(/redirected to localhost:\d+, which doesn't get the key/);
  // Both host names lead to this server, so a single entry proves that the second address was
  // never asked.
  expect(requests).toHaveLength(1);
});

test('no failure gives a key away', async () => {
  const key = 'secret';
  const withKey = { authType: 'api_key_query', authKey: 'key', apiKey: key };
  // Each source carries the key in another place and fails in another way: an answer that repeats
  // it, headers that are broken JSON, a line break within the key, a relative address, and a port
  // that refuses.
  configure({
    sources: [
      source('/page', withKey),
      source('/', { headers: `{"Authorization": "${key}` }),
      source('/', { authType: 'bearer_header', apiKey: `${key}\n1` }),
      source('', { ...withKey, url: `nowhere/${key}?` }),
      source('', { ...withKey, url: `http://127.0.0.1:2/${key}` }),
    ],
  });
  const answer = await search();
  expect(answer).toMatch(/^Web search failed\. Errors: s1: the answer is not JSON; s1: the source's address/);
  expect(answer).toMatch(/; s1: Connection error: 127\.0\.0\.1:2 refuses connections \(ECONNREFUSED\)$/);
  expect(answer).not.toContain(key);
});

// Each row overrides the id and the key K. Header names are in lower case because Headers gives
// them so; headers may hold more than the row names, whereas a body must match entirely.
test.each<[Partial<SearchSource>, { url: RegExp; method?: string; headers?: object; body?: object }]>([
  [
    { provider: 'tavily' },
    { url: /\/search$/, method: 'POST', headers: { authorization: 'Bearer K' }, body: { query: 'a "b"' } },
  ],
  [
    { provider: 'brave' },
    { url: /\/res\/v1\/web\/search\?q=a%20%22b%22$/, headers: { 'x-subscription-token': 'K' } },
  ],
  [
    { provider: 'bing', authValue: 'V' },
    { url: /\/v7\.0\/search\?q=a%20%22b%22$/, headers: { 'ocp-apim-subscription-key': 'V' } },
  ],
  [{ provider: 'google_cse', cx: 'c/1' }, { url: /\/customsearch\/v1\?q=a%20%22b%22&key=K&cx=c%2F1$/ }],
  [
    { provider: 'searxng', url: 'http://own.test/{query}', headers: '{"X-A": "1"}' },
    { url: /^http:\/\/own\.test\/a%20%22b%22$/, headers: { 'x-a': '1' } },
  ],
  [
    {
      provider: 'custom',
      url: 'http://own.test/',
      method: 'post',
      authType: 'api_key_body',
      authKey: 'token',
      bodyTemplate: '{"text": "{query}", "n": 1}',
    },
    { url: /\/$/, method: 'POST', body: { text: 'a "b"', n: 1, token: 'K' } },
  ],
])('the request for %o', async (settings, { url, method = 'GET', headers = {}, body }) => {
  const request = buildSearchRequest({ id: 's', apiKey: 'K', ...settings } as SearchSource, 'a "b"');
  expect(request.url).toMatch(url);
  expect(request.method).toBe(method);
  expect(Object.fromEntries(request.headers)).toMatchObject({ accept: 'application/json', ...headers });
  if (body) expect(await request.json()).toEqual(body);
});
