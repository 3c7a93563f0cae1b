/*
 * Starts real backends on a temporary company folder and follows the import through their printed
 * output, their API and their data directory. The first test needs its three starts in that order:
 * one with two faulty files, one after they were mended, and one that should find nothing left to
 * do. Between the first two it plays the user, whose changes must survive the second import. The
 * other test does the same for the company's member, and reads the stored row straight from the
 * database.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../testing/backend.ts';
import { MEMBER } from '../../testing/companyServer.ts';

test("takes over a company's configuration once it is sound, and only once", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-company-'));
  const env = { VANTREL_ENTERPRISE_CONFIG: folder, MORLITH_API_KEY: 'key' };
  const model = (id: string) => ({ id, name: id, provider: 'openai', model: 'm', apiKey: 'secret' });
  mkdirSync(join(folder, 'agents'));
  writeFileSync(join(folder, 'agents', 'agent-500.md'), '---\nid: agent-500\nname: Clerk\n---\n');
  writeFileSync(
    join(folder, 'app.json'),
    '{"theme": "light", "companyServer": {"serverUrl": "https://company.example"}}',
  );
  const files = { name: 'Files', transport: 'stdio', command: 'files' };
  // One bad entry beside a good one: the good one must be imported although its neighbour is
  // refused.
  writeFileSync(join(folder, 'mcp.json'), JSON.stringify([{ name: 'Broken', args: 7 }, files]));
  writeFileSync(join(folder, 'models.json'), '{"llms": [');

  await using first = await startBackend({ env });
  const { dataDir } = first;
  // This is the message that `autoRunEnterpriseSetup` logs when the script's exit code isn't 0.
  // The backend itself goes on, so the requests below can be answered.
  await waitUntil(
    () => first.output().includes('企业配置导入失败: Enterprise setup exited with code 1'),
    20_000,
  );
  // The script's own lines show up here because it inherits the backend's output streams.
  expect(first.output()).toContain('models.json was not taken over: models.json is no valid JSON');
  expect(first.output()).toContain('mcp.json: Broken was not taken over');
  expect(existsSync(join(dataDir, 'agents', 'agent-500.md'))).toBe(true);
  // The company's models could not be read yet, so the user's own model is there first. The second
  // import has to add to it, not replace it.
  await first.json('/api/crewai/config', { body: { llms: [model('own')] } });
  // What has been taken over is the user's from then on.
  await first.json('/api/config', { method: 'PATCH', body: { theme: 'dark' } });
  // Deleted by the user while the company's folder still holds it: the second import must not
  // bring it back.
  rmSync(join(dataDir, 'agents', 'agent-500.md'));
  const { servers } = await first.json('/api/crewai/mcp/servers');
  // An array only matches one of the same length, so this also proves that Broken is absent.
  expect(servers).toMatchObject([files]);
  await first.json('/api/crewai/mcp/servers/mcp-001', { method: 'DELETE' });
  await first.stop();

  writeFileSync(join(folder, 'mcp.json'), JSON.stringify([{ name: 'Mended' }, files]));
  writeFileSync(join(folder, 'models.json'), JSON.stringify({ llms: [model('company')] }));
  // The same data directory, as the marker and all that was taken over or changed lie there.
  const second = await startBackend({ dataDir, env });
  await waitUntil(() => second.output().includes('企业配置导入完成'));
  expect(await second.json('/api/config')).toMatchObject({
    companyServer: { serverUrl: 'https://company.example' },
    adapters: [{ name: 'CrewAI' }],
    theme: 'dark',
  });
  const { llms, mcpServers } = await second.json('/api/crewai/config');
  // Files was deleted by the user and stays away, although mcp.json still lists it. The mended
  // entry gets the id that has become free.
  expect(mcpServers).toMatchObject([{ id: 'mcp-001', name: 'Mended' }]);
  expect(llms.map(({ id }: { id: string }) => id)).toEqual(['company', 'own']);
  expect(existsSync(join(dataDir, 'agents', 'agent-500.md'))).toBe(false);
  await second.stop();

  const third = await startBackend({ dataDir, env });
  await third.stop();
  // A marker that says `completed` ends `autoRunEnterpriseSetup` before its first message, and
  // each of its startup messages contains this word.
  expect(third.output()).not.toContain('企业配置');
  rmSync(folder, { recursive: true });
});

test("stores the company's member with this installation, and prints no token", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-company-'));
  const env = { VANTREL_ENTERPRISE_CONFIG: folder };
  // Slash and list are there to be converted: the row below has the address without its final
  // slash, and the teams as JSON text.
  const member = { ...MEMBER, server_url: 'https://company.example/', teams_json: [{ id: 't', name: 'T' }] };
  // The parser's own words would quote this.
  writeFileSync(join(folder, 'member.json'), '{"device_token": secret}');

  await using first = await startBackend({ env });
  const { dataDir } = first;
  await waitUntil(() => first.output().includes('企业配置导入失败'));
  expect(first.output()).toContain('member.json is no valid JSON');
  expect(first.output()).not.toContain('secret');
  await first.stop();

  writeFileSync(join(folder, 'member.json'), JSON.stringify(member));
  const second = await startBackend({ dataDir, env });
  await waitUntil(() => second.output().includes('企业配置导入完成'));
  const refused = await second.request('/api/company/member', { body: { ...member, role: 7 } });
  expect([refused.status, await refused.json()]).toMatchObject([400, { error: '"role" must be a text' }]);
  await second.stop();
  // Checked after both backends have stopped, so that the output of the refused request is covered
  // too.
  expect(first.output() + second.output()).not.toContain(MEMBER.device_token);

  const db = new Database(join(dataDir, 'db', 'morlith.db'), { readonly: true });
  // Exactly one row: the refused request has not added a second.
  expect(db.prepare('SELECT * FROM twin_local_identity').all()).toMatchObject([
    {
      ...MEMBER,
      server_url: 'https://company.example',
      teams_json: '[{"id":"t","name":"T"}]',
      instance_id: readFileSync(join(dataDir, '.instance-id'), 'utf8'),
    },
  ]);
  db.close();
  rmSync(folder, { recursive: true });
});
