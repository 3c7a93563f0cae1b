/*
 * Runs the download functions against a local company server and its storage, which is a second
 * origin. Tests set handlers per path, some of which redirect, answer with JSON, stall or break
 * off, and then check the reply, the file on disk or the error that the user would read. Handlers
 * and the target file outlive a test, so each test sets the paths it uses; the request log is
 * emptied before each one.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { MEMBER, startCompanyServer } from '../../../testing/companyServer.ts';
import { DATA_DIR } from '../../config.ts';
import { downloadToFile, fetchFollowingRedirects } from './companyDownload.ts';

const company = await startCompanyServer();
afterAll(() => company[Symbol.asyncDispose]());
// Setting the length empties the server's own array, which a new array would not do.
beforeEach(() => {
  company.requests.length = 0;
});

const headers = {
  'X-Device-Token': MEMBER.device_token,
  'x-member-id': MEMBER.member_id,
  'x-instance-id': 'inst-1-abcdef',
};
const file = join(DATA_DIR, 'download');
const redirect = (status: number, location: string) => (_: unknown, res: ServerResponse) =>
  res.writeHead(status, { location }).end();
const json = (value: object) => (_: unknown, res: ServerResponse) =>
  res.setHeader('Content-Type', 'application/json').end(JSON.stringify(value));

test('keeps credentials from other origins, also after the way back', async () => {
  company.routes['/file'] = redirect(302, '/same');
  company.routes['/same'] = redirect(302, `${company.storageUrl}/file`);
  company.storage['/file'] = (req, res) => res.end(req.headers['x-member-id']);
  const response = await fetchFollowingRedirects(`${company.url}/file`, { headers });
  expect([response.status, await response.text()]).toEqual([200, MEMBER.member_id]);

  // Now the chain leaves for the storage and comes back to /same. The expected 401 instead of the
  // body shows that the way back doesn't restore the credentials.
  company.storage['/file'] = redirect(302, `${company.url}/same`);
  company.routes['/same'] = (_, res) => res.end('secret');
  company.routes['/file'] = redirect(307, `${company.storageUrl}/file`);
  expect((await fetchFollowingRedirects(`${company.url}/file`, { headers })).status).toBe(401);
});

test('follows five redirects and no sixth, and only to web addresses', async () => {
  // Each path points to the next lower number, so /5 reaches /0 after exactly five redirects and
  // /6 would need a sixth.
  for (let left = 1; left <= 6; left++) company.routes[`/${left}`] = redirect(301, `/${left - 1}`);
  company.routes['/0'] = (_, res) => res.end('there');
  const ask = (path: string) => fetchFollowingRedirects(company.url + path, { headers });
  expect(await (await ask('/5')).text()).toBe('there');
  await expect(ask('/6')).rejects.toThrow('下载重定向次数过多');
  company.routes['/0'] = redirect(302, 'file:///etc/passwd');
  await expect(ask('/0')).rejects.toThrow('下载地址协议不受支持');
  // A redirect without a location header has its own message.
  company.routes['/0'] = (_, res) => res.writeHead(302).end();
  await expect(ask('/0')).rejects.toThrow('下载重定向缺少目标地址');
});

// A POST turns into a GET on 302, and so does a PUT on 303; body and content type go with the
// change, hence the "undefined" and the empty end. A PUT on 302 and a POST on 307 are sent again
// whole. The lower-case post checks that the spelling of the method doesn't matter.
test.each([
  [302, 'post', 'GET undefined '],
  [303, 'PUT', 'GET undefined '],
  [302, 'PUT', 'PUT text/plain report'],
  [307, 'POST', 'POST text/plain report'],
])('after %i, a %s goes on as it should', async (status, method, expected) => {
  company.routes['/report'] = redirect(status, '/next');
  company.routes['/next'] = (req, res, body) =>
    res.end(`${req.method} ${req.headers['content-type']} ${body}`);
  const options = { method, body: 'report', headers: { ...headers, 'Content-Type': 'text/plain' } };
  const response = await fetchFollowingRedirects(`${company.url}/report`, options);
  expect(await response.text()).toBe(expected);
});

test('fetches a file itself, or from the storage that the answer names', async () => {
  company.routes['/file'] = (_, res) => res.end('from the server');
  // The address already carries direct=0, which is replaced and not doubled: the log below shows
  // direct=1 in its place, with v=2 kept.
  await downloadToFile(`${company.url}/file?direct=0&v=2`, headers, file);
  expect(readFileSync(file, 'utf8')).toBe('from the server');
  // Only the owner may read or write the downloaded file.
  expect(statSync(file).mode & 0o777).toBe(0o600);

  company.routes['/file'] = json({ success: true, url: `${company.storageUrl}/stored` });
  company.storage['/stored'] = (req, res) => res.end(`from the storage for ${req.headers['x-member-id']}`);
  await downloadToFile(`${company.url}/file`, headers, file, { direct: false });
  // The second request goes out without the headers, so the storage sees no member id.
  expect(readFileSync(file, 'utf8')).toBe('from the storage for undefined');
  // With direct set to false the address stays as given, so the second entry has no query.
  expect(company.requests).toEqual(['GET /file?direct=1&v=2', 'GET /file', 'GET /stored']);
});

test('leaves no part of a file that could not be had', async () => {
  const before = readdirSync(DATA_DIR);
  const target = join(DATA_DIR, 'partial');
  const download = () => downloadToFile(`${company.url}/bad`, headers, target, { silenceMs: 300 });
  // Promises 100 bytes, sends 6 and then falls silent with the connection open.
  const stall = (_: unknown, res: ServerResponse) => {
    res.writeHead(200, { 'Content-Length': 100 }).write('a part');
  };

  company.routes['/bad'] = (_, res) => res.writeHead(404).end('none');
  await expect(download()).rejects.toMatchObject({ status: 404, message: '下载失败（HTTP 404）' });
  // Only a 404 is passed on as it is; another failure of the server becomes a 502, with the real
  // status left in the message.
  company.routes['/bad'] = (_, res) => res.writeHead(500).end();
  await expect(download()).rejects.toMatchObject({ status: 502, message: '下载失败（HTTP 500）' });
  // An answer that doesn't report success is refused even though it names an address, so the
  // message speaks of HTTP 200.
  company.routes['/bad'] = json({ success: false, url: `${company.storageUrl}/stored` });
  await expect(download()).rejects.toMatchObject({ status: 502, message: '下载失败（HTTP 200）' });
  company.routes['/bad'] = (_, res) => {
    stall(_, res);
    // The cut comes after 50 ms, well within the 300 ms of allowed silence, so this is a broken
    // connection and not a stall.
    setTimeout(() => res.destroy(), 50);
  };
  await expect(download()).rejects.toThrow();
  company.routes['/bad'] = stall;
  await expect(download()).rejects.toThrow('下载中断');
  // Nothing is sent at all, not even headers: the silence limit covers the wait for them too.
  company.routes['/bad'] = () => {};
  await expect(download()).rejects.toThrow('下载中断');
  // The same listing as before means that neither the target nor an unfinished file was left by
  // any of the six failures.
  expect(readdirSync(DATA_DIR)).toEqual(before);
});

test('takes its time as long as something comes', async () => {
  company.routes['/slow'] = async (_, res) => {
    // Twenty pieces at 100 ms take about 2 seconds, longer than the limit of 1500 ms below. The
    // download succeeds because the limit measures the gap between pieces, not the whole time.
    for (let piece = 0; piece < 20; piece++) {
      res.write('.');
      await new Promise(resolve => setTimeout(resolve, 100));
    }
    res.end();
  };
  // Empties the file first, so that content from an earlier test can't pass for this download.
  writeFileSync(file, '');
  await downloadToFile(`${company.url}/slow`, headers, file, { silenceMs: 1500 });
  expect(existsSync(file) && readFileSync(file, 'utf8')).toBe('.'.repeat(20));
});
