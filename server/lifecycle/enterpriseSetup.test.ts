import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../testing/backend.ts';

test("takes over a company's configuration once it is sound, and only once", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vantrel-company-'));
  const env = { VANTREL_ENTERPRISE_CONFIG: folder, MORLITH_API_KEY: 'key' };
  const model = (id: string) => ({ id, name: id, provider: 'openai', model: 'm', apiKey: 'secret' });
  mkdirSync(join(folder, 'agents'));
  writeFileSync(join(folder, 'agents', 'agent-500.md'), '---\nid: agent-500\nname: Clerk\n---\n');
  writeFileSync(join(folder, 'app.json'), '{"companyServer": {"serverUrl": "https://company.example"}}');
  writeFileSync(join(folder, 'mcp.json'), '[{"name": "Files", "transport": "stdio", "command": "files"}]');
  writeFileSync(join(folder, 'models.json'), '{"llms": [');

  await using first = await startBackend({ env });
  const { dataDir } = first;
  await waitUntil(
    () => first.output().includes('企业配置导入失败: Enterprise setup exited with code 1'),
    20_000,
  );
  await first.json('/api/crewai/config', { body: { llms: [model('own')] } });
  await first.stop();

  writeFileSync(join(folder, 'models.json'), JSON.stringify({ llms: [model('company')] }));
  const second = await startBackend({ dataDir, env });
  await waitUntil(() => second.output().includes('企业配置导入完成'), 20_000);
  expect(await second.json('/api/config')).toMatchObject({
    companyServer: { serverUrl: 'https://company.example' },
    adapters: [{ name: 'CrewAI' }],
  });
  const { llms, mcpServers } = await second.json('/api/crewai/config');
  expect(mcpServers).toMatchObject([{ id: 'mcp-001', name: 'Files', command: 'files' }]);
  expect(llms.map(({ id }: { id: string }) => id)).toEqual(['company', 'own']);
  expect(existsSync(join(dataDir, 'agents', 'agent-500.md'))).toBe(true);
  await second.stop();

  const third = await startBackend({ dataDir, env });
  await third.stop();
  expect(third.output()).not.toContain('企业配置');
  rmSync(folder, { recursive: true });
});
