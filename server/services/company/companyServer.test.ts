/*
 * Checks how an installation gets its lasting id, when a member's credentials are given out, and
 * what joining a company refuses or forgets. The tests share one database and one id file and
 * depend on their order: the second needs a database that no member has joined yet, and the third
 * joins again after the second has made the stored identity unusable.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { MEMBER } from '../../../testing/companyServer.ts';
import { DATA_DIR } from '../../config.ts';
import { initDb, queryRun } from '../../models/db.ts';
import { getCachedBranding } from './branding.ts';
import { applyBrandName } from './brandSync.ts';
import { clientPlatform, getInstanceId, getRequestAuth } from './companyServer.ts';
import { joinCompany } from './member.ts';

const idFile = join(DATA_DIR, '.instance-id');
const member = { ...MEMBER, server_url: 'http://127.0.0.1:9/' };

beforeAll(() => initDb());

test('names the installation once', () => {
  // An empty id file counts as none. It is removed first, since the exclusive write that follows
  // would otherwise fail on it and the new id would not be kept.
  writeFileSync(idFile, '');
  const id = getInstanceId();
  expect(id).toMatch(/^inst-\d{13}-[0-9a-z]{6}$/);
  expect([getInstanceId(), readFileSync(idFile, 'utf8')]).toEqual([id, id]);
  writeFileSync(idFile, 'inst-1-abcdef\n');
  expect(getInstanceId()).toBe('inst-1-abcdef');
});

test('speaks for the member on their own server and installation alone', async () => {
  expect(getRequestAuth()).toBeNull();
  await joinCompany(member);
  const credentials = {
    serverUrl: 'http://127.0.0.1:9',
    instanceId: getInstanceId(),
    headers: {
      'x-device-token': MEMBER.device_token,
      'x-member-id': MEMBER.member_id,
      'x-instance-id': getInstanceId(),
    },
    body: { device_token: MEMBER.device_token, member_id: MEMBER.member_id },
  };
  expect(getRequestAuth()).toEqual(credentials);
  expect(getRequestAuth({ serverUrl: 'http://127.0.0.1:9//' })).toEqual(credentials);
  expect(getRequestAuth({ serverUrl: 'https://other.example' })).toBeNull();
  // The id file still holds the old name, so the identity now looks like one copied from another
  // installation.
  queryRun("UPDATE twin_local_identity SET instance_id = 'inst-2-abcdef'");
  expect(getRequestAuth()).toBeNull();
});

test('another member starts without the brand of the one before', async () => {
  await joinCompany(member);
  applyBrandName('Acme');
  // Only the member id and the server address tell members apart; a new name keeps the brand.
  await joinCompany({ ...member, member_name: 'Ada L.' });
  expect(getCachedBranding(DATA_DIR).title).toBe('Acme');
  await joinCompany({ ...member, member_id: 'member-2' });
  expect(getCachedBranding(DATA_DIR).title).toBe('Vantrel');
});

test.each([
  [{ device_token: 'secret\nvalue' }, 'device_token'],
  [{ device_token: '' }, 'device_token'],
  [{ server_url: 'file:///company' }, 'server_url'],
  [{ teams_json: '{' }, 'teams_json'],
])('refuses a member with %j, and repeats no value', async (change, name) => {
  // Should the join succeed, there is nothing to take a message from, and the test fails on that.
  const { message } = await joinCompany({ ...member, ...change }).catch(error => error);
  expect(message).toContain(name);
  expect(message).not.toContain('secret');
});

test.each([
  ['darwin', 'arm64', 'mac-arm64'],
  ['darwin', 'x64', 'mac-x64'],
  ['win32', 'x64', 'win'],
  ['linux', 'x64', 'linux'],
] as const)('calls %s on %s %s', (platform, arch, name) => {
  expect(clientPlatform(platform, arch)).toBe(name);
});
