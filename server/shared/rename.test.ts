import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { rename as renameOnce } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { onceFree, rename } from './rename.ts';

vi.mock('node:fs/promises', async load => {
  const actual = await load<typeof import('node:fs/promises')>();
  return { ...actual, rename: vi.fn(actual.rename) };
});

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-rename-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

/** What fails as long as a file is held. */
function heldFor(ms: number, code: string): () => string {
  const free = performance.now() + ms;
  return () => {
    if (performance.now() < free) throw Object.assign(new Error(code), { code });
    return 'done';
  };
}

test.each([
  ['win32', 'EPERM', 200],
  ['win32', 'EBUSY', 200],
  ['win32', 'EPERM', 2000],
  ['win32', 'ENOENT', 200],
  ['linux', 'EPERM', 200],
] as const)('on %s, what fails with %s for %d ms', async (platform, code, ms) => {
  const isDone = platform === 'win32' && code !== 'ENOENT' && ms < 500;
  const act = heldFor(ms, code);
  if (isDone) expect(onceFree(act, platform)).toBe('done');
  else expect(() => onceFree(act, platform)).toThrow(code);

  const [from, to] = [join(folder, 'new'), join(folder, `${platform}-${code}-${ms}`)];
  writeFileSync(from, '');
  const actual = vi.mocked(renameOnce).getMockImplementation()!;
  const held = heldFor(ms, code);
  vi.mocked(renameOnce).mockImplementation(async (...paths) => {
    held();
    return actual(...paths);
  });
  const renamed = rename(from, to, platform);
  await (isDone ? renamed : expect(renamed).rejects.toThrow(code));
  vi.mocked(renameOnce).mockImplementation(actual);
  expect(existsSync(to)).toBe(isDone);
});
