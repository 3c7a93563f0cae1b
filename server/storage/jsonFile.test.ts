import { fsyncSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { OWNER_ONLY } from '../../testing/unixTest.ts';
import { CONFIG_DIR } from '../config.ts';
import { readJsonFile, removeUnfinishedFiles, writeJsonFile } from './jsonFile.ts';

vi.mock('node:fs', async load => {
  const actual = await load<typeof import('node:fs')>();
  return {
    ...actual,
    readFileSync: vi.fn(actual.readFileSync),
    fsyncSync: vi.fn(actual.fsyncSync),
    renameSync: vi.fn(actual.renameSync),
  };
});

const file = join(CONFIG_DIR, 'things.json');
const things = () => readdirSync(CONFIG_DIR).filter(name => name.includes('things'));
const fail = (code: string) => () => {
  throw Object.assign(new Error(code), { code });
};

afterEach(() => {
  for (const name of things()) rmSync(join(CONFIG_DIR, name));
});

test.each([
  ['\uFEFF{"a": 1}', { a: 1 }],
  ['{"a": 1', {}],
  ['[1]', {}],
  ['null', {}],
  ['', {}],
])('reads %j as %j, and keeps what it could not read beside the new content', (content, value) => {
  writeFileSync(file, content);
  expect(readJsonFile(file, () => ({}))).toEqual(value);
  writeJsonFile(file, { b: 2 }, { ownerOnly: true });
  expect(readFileSync(file, 'utf8')).toBe('{\n  "b": 2\n}');
  expect(statSync(file).mode & 0o777).toBe(OWNER_ONLY);
  const kept = things().filter(name => name.includes('.damaged-'));
  expect(kept.map(name => readFileSync(join(CONFIG_DIR, name), 'utf8'))).toEqual(
    'a' in value ? [] : [content],
  );
});

test('a passing error neither empties a sound file nor sets it aside', () => {
  writeJsonFile(file, { a: 1 });
  vi.mocked(readFileSync).mockImplementationOnce(fail('EMFILE'));
  expect(() => readJsonFile(file, () => ({}))).toThrow('EMFILE');
  vi.mocked(fsyncSync).mockImplementationOnce(fail('ENOSPC'));
  expect(() => writeJsonFile(file, { b: 2 })).toThrow('ENOSPC');
  expect(readJsonFile(file, () => ({}))).toEqual({ a: 1 });
  expect(things()).toEqual(['things.json']);
});

test('on Windows, a file that something holds for a moment is read and replaced a little later', () => {
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  try {
    writeJsonFile(file, { a: 1 });
    for (const code of ['EPERM', 'EBUSY', 'EACCES'])
      vi.mocked(readFileSync).mockImplementationOnce(fail(code));
    expect(readJsonFile(file, () => ({}))).toEqual({ a: 1 });
    vi.mocked(renameSync).mockImplementationOnce(fail('EPERM'));
    writeJsonFile(file, { b: 2 });
    expect(readJsonFile(file, () => ({}))).toEqual({ b: 2 });

    const actual = vi.mocked(readFileSync).getMockImplementation()!;
    vi.mocked(readFileSync).mockImplementation(fail('EPERM'));
    expect(() => writeJsonFile(file, { c: 3 })).toThrow('EPERM');
    vi.mocked(readFileSync).mockImplementation(actual);
    expect(things()).toEqual(['things.json']);
  } finally {
    Object.defineProperty(process, 'platform', { value: platform });
  }
});

test('removes what a killed write left, and nothing else', () => {
  for (const name of ['.things.json.0123456789ab.tmp', '.things.tmp', 'things.md']) {
    writeFileSync(join(CONFIG_DIR, name), '');
  }
  removeUnfinishedFiles(CONFIG_DIR);
  expect(things()).toEqual(['.things.tmp', 'things.md']);
});
