// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setClientLocale } from '../i18n.ts';
import { api } from './index.ts';
import { RequestError, request, url } from './request.ts';

/**
 * Queues the answer to the next `fetch` alone. A string goes out without a JSON content type, so
 * `readBody` wraps it as `{ error: text }`; anything else goes as JSON and is parsed.
 */
const answer = (status: number, body: unknown) =>
  vi
    .mocked(fetch)
    .mockResolvedValueOnce(
      typeof body === 'string' ? new Response(body, { status }) : Response.json(body, { status }),
    );
const sentHeaders = () => vi.mocked(fetch).mock.lastCall?.[1]?.headers;

// The expected texts are Chinese, so the locale is set anew before each test; `explain` logs the
// failures, which the spy keeps quiet.
beforeEach(() => {
  setClientLocale('zh-CN');
  vi.stubGlobal('fetch', vi.fn());
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
// A key left in `localStorage` would add an `Authorization` header to the requests of later tests.
afterEach(() => {
  localStorage.clear();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

// The rows follow the order in `friendlyError`: a code with a text of its own wins, then the
// general text of the status, then the backend's words. So 404 hides `Job not found`, 409 shows
// `Already there`, and `DISK_FULL` beats the general text of 500. The unknown code `SOMETHING`
// leaves the words as they came.
test.each([
  [404, { error: 'Job not found' }, '请求的资源不存在'],
  [409, { error: 'Already there', message: 'less exact' }, 'Already there'],
  [400, { message: 'At most 500 rows' }, 'At most 500 rows'],
  [400, { error: 'table not found: 7c1e', code: 'GONE' }, '它刚刚被删除了'],
  [422, { detail: 'The name is missing' }, 'The name is missing'],
  [418, {}, 'HTTP 418'],
  [400, 'plain words', 'plain words'],
  [500, { message: 'Some fault' }, '服务器内部错误，请稍后重试'],
  [500, { message: 'ENOSPC: no space left', code: 'DISK_FULL' }, '磁盘已满，请清理空间后重试'],
  [500, { error: 'readonly database', code: 'NOT_WRITABLE' }, '数据目录无法写入，请检查其权限'],
  [
    403,
    { message: '官方模型不可用：new_reason', code: 'new_reason' },
    '这个官方 Key 不可用。请立即同步，或联系管理员。',
  ],
  [400, { error: 'It holds 500 rows; ENOSPC', code: 'SOMETHING' }, 'It holds 500 rows; ENOSPC'],
])('an answer of %i with %j shows "%s"', async (status, body, text) => {
  answer(status, body);
  const error = await request('GET', '/api/x').catch(error => error);
  expect(error).toBeInstanceOf(RequestError);
  expect(error).toMatchObject({ message: text, status });
  // Plain text comes back wrapped by `readBody`, so only objects can be compared with what was
  // sent.
  if (typeof body === 'object') expect(error.data).toEqual(body);
});

test('finds the code and the words of a failure also where they stand in one member', async () => {
  // `readBody` lifts both members out of `error`; otherwise `friendlyError` would find nothing at
  // `data.code`.
  answer(409, { error: { code: 'DISK_FULL', message: 'no space' } });
  const error = await request('GET', '/api/x').catch(error => error);
  expect(error).toMatchObject({
    message: '磁盘已满，请清理空间后重试',
    data: { code: 'DISK_FULL', error: 'no space' },
  });
});

test.each([
  ['a backend that is not there', new TypeError('Failed to fetch'), '网络连接失败，请检查服务器是否运行'],
  ['an answer that is not the JSON it claims', new SyntaxError('x'), '服务器内部错误，请检查后端日志'],
])('%s is told in words', async (_, failure, text) => {
  vi.mocked(fetch).mockRejectedValueOnce(failure);
  await expect(request('GET', '/api/x')).rejects.toThrow(text);
});

test('the general texts speak the language of the page', async () => {
  setClientLocale('en-US');
  answer(404, { error: 'Job not found' });
  await expect(request('GET', '/api/x')).rejects.toThrow('The requested resource does not exist.');
  vi.mocked(fetch).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await expect(request('GET', '/api/x')).rejects.toThrow('Network connection failed.');
});

test('a request ends at its time limit, or with its caller', async () => {
  // Stays open until its signal aborts, then rejects with the signal's reason.
  vi.mocked(fetch).mockImplementation(
    (_, options) =>
      new Promise((_, reject) => {
        options?.signal?.addEventListener('abort', () => reject(options.signal?.reason));
      }),
  );
  await expect(request('GET', '/api/x', undefined, { timeoutMs: 10 })).rejects.toThrow(
    '请求超时，请稍后重试',
  );
  const caller = new AbortController();
  const pending = request('GET', '/api/x', undefined, { signal: caller.signal });
  caller.abort();
  // `toBe` asks for the very same object: an abort by the caller passes through `request` without
  // becoming a `RequestError`.
  await expect(pending).rejects.toBe(caller.signal.reason);
});

test('the stored API key travels with every request', async () => {
  answer(200, {});
  await api.getConfig();
  expect(sentHeaders()).toEqual({ 'Content-Type': 'application/json' });

  localStorage.setItem('morlith_api_key', 'secret');
  answer(200, {});
  await api.getConfig();
  expect(sentHeaders()).toMatchObject({ Authorization: 'Bearer secret' });
});

test('an id can not change the address that it stands in', () => {
  // The slash, `?`, `=` and `#` are encoded and the dots stay, so the value remains one path
  // segment.
  expect(url`/api/crewai/crews/${'../agents?x=#1'}`).toBe('/api/crewai/crews/..%2Fagents%3Fx%3D%231');
});
