/*
 * Runs the probe against test servers, one answering and one already closed, first without and
 * then with a company server in the saved settings.
 */
import { afterEach, expect, test } from 'vitest';
import { startModelServer } from '../../../../testing/modelServer.ts';
import { loadConfig, saveConfig } from '../../../storage/settings/index.ts';
import { probeNetwork } from './networkProbe.ts';

const useCompanyServer = (serverUrl?: string) =>
  saveConfig({ ...loadConfig(), companyServer: serverUrl ? { serverUrl } : undefined });
// The address is saved, so without this reset it would steer the probes of later tests.
afterEach(() => useCompanyServer());

/** An address where nobody answers. */
async function closedAddress(): Promise<string> {
  const server = await startModelServer();
  await server.close();
  return server.baseUrl;
}

test('any answer of the server of the model counts as a network that works', async () => {
  await using server = await startModelServer();
  server.answer({ status: 500, body: 'broken' });
  expect(await probeNetwork(server.baseUrl)).toBe(true);
  expect(await probeNetwork(await closedAddress())).toBe(false);
});

test('a company server is asked instead of the model', async () => {
  await using server = await startModelServer();
  // The trailing slash must be stripped, or the path would arrive as //health.
  useCompanyServer(`${new URL(server.baseUrl).origin}/`);
  expect(await probeNetwork(await closedAddress())).toBe(true);
  expect(server.requests.map(request => request.path)).toEqual(['/health']);
  // The model's server still runs here, so false proves that there is no falling back to it.
  useCompanyServer(await closedAddress());
  expect(await probeNetwork(server.baseUrl)).toBe(false);
});
