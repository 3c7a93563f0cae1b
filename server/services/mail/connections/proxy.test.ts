/*
 * Checks how proxy rules become a URL, and how the broker asks for them over a port that a small
 * fake shell answers. The fake replies, stays silent or throws, which covers each way a question
 * can end.
 */
import { expect, test } from 'vitest';
import type { ParentPort } from '../../../lifecycle/parentPort.ts';
import { createProxyResolver, ShellProxyBroker } from './proxy.ts';
import { parseProxyPac } from './proxyRules.ts';

// In the long list the first rule has no port, the second loses it because 80 is the default of
// http, and the third has a lower-case keyword, so SOCKS5 wins. The 510 letters plus ":80" make
// 513 characters, one over the limit. "constructor" is a property that objects inherit, not a
// scheme.
test.each([
  ['DIRECT', undefined],
  ['', undefined],
  [null, undefined],
  ['PROXY Proxy.test:8080; DIRECT', 'http://proxy.test:8080/'],
  ['HTTPS proxy.test:8443', 'https://proxy.test:8443/'],
  ['SOCKS proxy.test:1080', 'socks5://proxy.test:1080'],
  ['SOCKS4 proxy.test:1080', 'socks4://proxy.test:1080'],
  [
    'PROXY proxy.test; PROXY proxy.test:80; proxy proxy.test:1; SOCKS5 second.test:2',
    'socks5://second.test:2',
  ],
  [`PROXY ${'x'.repeat(510)}:80`, undefined],
  ['constructor proxy.test:1', undefined],
])('reads the proxy in "%s"', (rules, proxy) => expect(parseProxyPac(rules)).toBe(proxy));

/** A shell that answers each question with what `reply` makes of it, or not at all. */
function shell(reply: (question: any) => object | null) {
  const listeners = new Set<(message: any) => void>();
  const port: ParentPort = {
    postMessage(question: any) {
      const answer = reply(question);
      // The answer arrives while `postMessage` is still running, so the broker has to note its
      // request before it asks.
      if (answer) for (const listener of listeners) listener({ type: 'mail-proxy-result', ...answer });
    },
    onMessage(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  return { port, listeners };
}

test('asks the shell for the way to a server', async () => {
  expect(await createProxyResolver(null).resolve('imap.test', 993)).toBeUndefined();
  const questions: any[] = [];
  const { port } = shell(question => {
    questions.push(question);
    return { requestId: question.requestId, value: 'PROXY proxy.test:8080', error: null };
  });
  expect(await createProxyResolver(port).resolve('imap.test', 993)).toBe('http://proxy.test:8080/');
  const requestId = expect.stringMatching(/^[0-9a-f-]{36}$/);
  expect(questions).toEqual([
    { type: 'mail-proxy', requestId, operation: 'resolve', value: 'https://imap.test:993' },
  ]);
});

test('fails when the shell fails, is silent or can’t be reached', async () => {
  const failing = shell(({ requestId }) => ({ requestId, value: null, error: 'no proxy settings' }));
  await expect(new ShellProxyBroker(failing.port).resolve('https://a')).rejects.toThrow('no proxy settings');

  // An answer with a foreign `requestId` must be ignored, which leaves the question open until the
  // timeout or the closing.
  const silent = shell(() => ({ requestId: 'of somebody else', value: 'DIRECT' }));
  const impatient = new ShellProxyBroker(silent.port, { timeoutMs: 10 });
  await expect(impatient.resolve('https://a')).rejects.toThrow('in time');
  const waiting = new ShellProxyBroker(silent.port);
  const pending = waiting.resolve('https://a');
  waiting.close();
  await expect(pending).rejects.toThrow('closing');
  // `waiting` has stopped listening; the listener left is that of `impatient`, which was never
  // closed.
  expect(silent.listeners.size).toBe(1);

  const gone = shell(() => {
    throw new Error('port closed');
  });
  await expect(new ShellProxyBroker(gone.port).resolve('https://a')).rejects.toThrow('asked');
});
