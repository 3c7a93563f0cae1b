import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend, waitUntil } from '../../testing/backend.ts';

test('names the files that can’t be read until they are sound or gone, and what was kept of them', async () => {
  await using backend = await startBackend({
    prepare(dataDir) {
      for (const folder of ['config', 'plandecks', 'agents']) mkdirSync(join(dataDir, folder));
      writeFileSync(join(dataDir, 'config', 'runtime.json'), '{"crews": [{"id"');
      writeFileSync(join(dataDir, 'plandecks', 'PD-001.json'), '');
      writeFileSync(join(dataDir, 'agents', 'ann.md'), '---\nid: ann\nname: An');
      writeFileSync(join(dataDir, 'agents', 'bob.md'), '');
      writeFileSync(join(dataDir, 'agents', 'notes.md'), 'The user keeps notes here.');
    },
  });
  const look = async () => {
    const { status, components } = await backend.json('/health/detailed');
    const names = components.files.faults.map(
      (fault: string) => /[\w-]+\.\w+(?=[ .,]|\.damaged)/.exec(fault)![0],
    );
    return [status, names.sort()];
  };
  expect(await look()).toEqual(['degraded', ['PD-001.json', 'ann.md', 'bob.md', 'runtime.json']]);

  const { crew } = await backend.json('/api/crewai/crews', {
    body: { name: 'Desk', agentIds: ['agent-001'] },
  });
  expect(crew.name).toBe('Desk');
  for (const name of ['plandecks/PD-001.json', 'agents/ann.md', 'agents/bob.md']) {
    rmSync(join(backend.dataDir, name));
  }
  expect(await look()).toEqual(['degraded', ['runtime.json']]);
  const config = join(backend.dataDir, 'config');
  for (const name of readdirSync(config)) if (name.includes('.damaged-')) rmSync(join(config, name));
  expect(await look()).toEqual(['healthy', []]);
});

test('names what was kept of the agents’ memories when their file was emptied', async () => {
  await using backend = await startBackend({
    prepare: dataDir => writeFileSync(join(dataDir, 'vectors.db'), ''),
  });
  await waitUntil(async () => (await backend.json('/health/detailed')).status === 'degraded');
  const { faults } = (await backend.json('/health/detailed')).components.files;
  expect(faults).toEqual([expect.stringMatching(/^The agents’ memories .*vectors\.db\.damaged-/)]);
});
