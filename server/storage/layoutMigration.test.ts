import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { OWNER_ONLY } from '../../testing/unixTest.ts';
import { migrateConfigLayout } from './layoutMigration.ts';

let dataDir: string;
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'vantrel-layout-'));
  mkdirSync(join(dataDir, 'config'));
});
afterEach(() => rmSync(dataDir, { recursive: true }));

const put = (name: string, value: object) => writeFileSync(join(dataDir, name), JSON.stringify(value));
const stored = (name: string) => JSON.parse(readFileSync(join(dataDir, name), 'utf8'));

test('moves the settings of older releases, split as they are now', () => {
  put('config.json', { theme: 'dark' });
  put('crewai-config.json', {
    version: 2,
    llms: [{ id: 'a', lastTestFailed: 1 }, { id: 'b' }],
    llm: { id: 'a', lastTestFailed: true },
    activeLlmId: 'a',
    crews: [{ id: 'crew-1' }],
    webSearch: { enabled: true },
  });
  migrateConfigLayout(dataDir);
  migrateConfigLayout(dataDir);
  expect(stored('config/app.json')).toEqual({ theme: 'dark' });
  expect(stored('config/models.json')).toEqual({
    version: 2,
    llms: [{ id: 'a' }, { id: 'b' }],
    llm: { id: 'a' },
    activeLlmId: 'a',
  });
  expect(stored('config/runtime.json')).toEqual({ crews: [{ id: 'crew-1' }], webSearch: { enabled: true } });
  expect(stored('.model-test-state.json')).toEqual({ a: { failed: true, at: expect.any(String) } });
  expect(readdirSync(dataDir).sort()).toEqual(['.model-test-state.json', 'config', 'crewai-config.json.bak']);
  for (const file of ['config/app.json', 'config/models.json', 'crewai-config.json.bak']) {
    expect(statSync(join(dataDir, file)).mode & 0o777, file).toBe(OWNER_ONLY);
  }
});

test('leaves an old file whose successor is there, or that it can not take over', () => {
  put('config.json', { theme: 'dark' });
  put('config/app.json', { theme: 'light' });
  put('crewai-config.json', { crews: [] });
  put('config/models.json', {});
  migrateConfigLayout(dataDir);
  expect(stored('config/app.json')).toEqual({ theme: 'light' });
  expect(existsSync(join(dataDir, 'config.json'))).toBe(true);
  expect(existsSync(join(dataDir, 'crewai-config.json'))).toBe(true);

  rmSync(join(dataDir, 'config', 'models.json'));
  writeFileSync(join(dataDir, 'crewai-config.json'), '{"llms": [');
  migrateConfigLayout(dataDir);
  expect(readFileSync(join(dataDir, 'crewai-config.json'), 'utf8')).toBe('{"llms": [');
  expect(existsSync(join(dataDir, 'config', 'models.json'))).toBe(false);
});
