import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { unixTest } from '../../../testing/unixTest.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-path-'));
  mkdirSync(join(folder, 'tools'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

async function pathWithShell(script: string): Promise<string[]> {
  const shell = join(folder, 'shell');
  writeFileSync(shell, `#!/bin/sh\n${script}`);
  chmodSync(shell, 0o755);
  vi.stubEnv('SHELL', shell);
  vi.stubEnv('PATH', '/usr/bin::/bin');
  vi.resetModules();
  const { augmentPath } = await import('./pathEnv.ts');
  await augmentPath();
  return process.env.PATH!.split(':');
}

unixTest('adds the existing folders of the login shell after those there are', async () => {
  const path = await pathWithShell(`
    echo Welcome __VNX_PATH__
    sleep 30 &
    PATH="/bin: ${folder}/tools :/no/such/folder:/sbin"
    eval "$2"`);
  expect(path.slice(0, 4)).toEqual(['/usr/bin', '/bin', `${folder}/tools`, '/sbin']);
});

test('a shell that fails adds nothing', async () => {
  const path = await pathWithShell(`printf __VNX_PATH__${folder}/tools; exit 1`);
  expect(path).not.toContain(`${folder}/tools`);
});
