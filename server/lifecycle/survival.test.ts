/*
 * Puts real backends through a kill in the middle of writing, damaged settings files and closed
 * output pipes. For the kills, a writer records a name only after the backend has acknowledged it,
 * and after each restart on the same data directory every recorded name must be found again. What
 * was written without an acknowledgement may be there or not.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../../testing/backend.ts';

/** Creates agents (a file each), crews (one file for all) and messages (rows) until the backend is gone. */
async function writeUntilKilled(backend: TestBackend, saved: Set<string>): Promise<void> {
  for (;;) {
    // The number grows only with acknowledged names, so a name cut off by a kill is tried again.
    // It may then exist twice, which the search for missing names doesn't mind.
    const name = `n${saved.size}`;
    const agent = { name, role: 'r', goal: 'g' };
    const answers = await Promise.all([
      backend.json('/api/crewai/agents', { body: agent }),
      backend.json('/api/crewai/crews', { body: { name, agentIds: ['agent-001'] } }),
      backend.json('/api/message/send', { body: { agentId: 'agent-001', content: name } }),
    ]).catch(() => null);
    // One failed request is enough: the name isn't recorded, even if the other two were saved.
    if (!answers) return;
    expect(answers).toMatchObject(Array(3).fill({ success: true }));
    saved.add(name);
  }
}

/** Answers what was lost, and what was left half done. */
async function killAtRandom(times: number): Promise<string[]> {
  await using first = await startBackend();
  const { dataDir } = first;
  const saved = new Set<string>();
  const lost: string[] = [];
  let backend = first;
  for (let kill = 0; kill < times; kill++) {
    const writing = writeUntilKilled(backend, saved);
    // Anywhere from 0 to 60 ms, so that the kills hit different moments of a write.
    await sleep(Math.random() * 60);
    // Waited for together, because the writer only ends when the kill makes one of its requests
    // fail.
    await Promise.all([backend.stop('SIGKILL'), writing]);
    backend = await startBackend({ dataDir });
    const { agents } = await backend.json('/api/crewai/agents');
    const { crews } = await backend.json('/api/crewai/crews');
    // A high limit, as a list that was cut off would look like lost messages.
    const { logs } = await backend.json('/api/logs?limit=10000');
    for (const kept of [agents, crews, logs]) {
      // Agents and crews carry the name as `name`, messages as `content`.
      const names = new Set(
        kept.map((item: { name?: string; content?: string }) => item.name ?? item.content),
      );
      // Compares with all names since the first start, so a loss that only a later restart brings
      // is found too.
      lost.push(...[...saved].filter(name => !names.has(name)));
    }
  }
  await backend.stop();
  const unfinished = readdirSync(dataDir, { recursive: true, encoding: 'utf8' }).filter(name =>
    name.endsWith('.tmp'),
  );
  return [...lost, ...unfinished];
}

test('loses nothing that it acknowledged when it is killed while writing', { timeout: 300_000 }, async () => {
  // Five data directories at once with ten kills each. `map` also passes an index, which
  // `killAtRandom` ignores.
  expect(await Promise.all(Array(5).fill(10).map(killAtRandom))).toEqual(Array(5).fill([]));
});

// The first two are no valid JSON. The third parses, but is a list where settings are an object.
test.each([
  ['noise', '\0\x01\xff'],
  ['a file cut short', '{"adapters": [{"type"'],
  ['another kind of content', '[1, 2]'],
])('starts with %s in every settings file, and keeps the originals', async (_kind, rubbish) => {
  const names = ['app', 'models', 'runtime', 'plandeck-categories'].map(name => `config/${name}.json`);
  const files = [...names, 'morlith.json', '.model-test-state.json', 'enterprise-setup-done.json'];
  await using backend = await startBackend({
    prepare: dataDir => {
      mkdirSync(join(dataDir, 'config'));
      for (const file of files) writeFileSync(join(dataDir, file), rubbish);
    },
  });
  // Requests that save settings, since a save is what could overwrite an original.
  for (const [path, body] of [
    ['/api/config/locale', { locale: 'zh-CN' }],
    ['/api/crewai/config', { llms: [{ id: 'm', name: 'M', model: 'openai/m' }] }],
    ['/api/crewai/mcp/servers', { name: 'tools', transport: 'stdio', command: 'tools' }],
  ] as const) {
    expect(await backend.json(path, { body })).toMatchObject({ success: true });
  }

  const present = readdirSync(backend.dataDir, { recursive: true, encoding: 'utf8' });
  for (const file of files) {
    // Matches the file itself and any copy whose name continues the file's, so the original may
    // have been left in place or set aside.
    const versions = present
      .filter(name => name.startsWith(file))
      .map(name => readFileSync(join(backend.dataDir, name), 'utf8'));
    expect(versions, file).toContain(rubbish);
  }
});

test('goes on when nobody reads what it prints any more', async () => {
  await using backend = await startBackend();
  // With the reading ends gone, what the backend prints next fails with a broken pipe.
  backend.process.stdout?.destroy();
  backend.process.stderr?.destroy();
  for (const name of ['first', 'second', 'third']) {
    const body = { name, role: 'r', goal: 'g' };
    expect(await backend.json('/api/crewai/agents', { body })).toMatchObject({ success: true });
  }
  // Exit code 0 tells an orderly end from a crash.
  expect(await backend.stop()).toBe(0);
});
