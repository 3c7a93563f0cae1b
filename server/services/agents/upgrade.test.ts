/*
 * Upgrades installed copies of a built-in agent in a temporary folder, starting from the shipped
 * earlier version. An untouched copy must take over the system's chapters and keep the user's
 * parts; a copy that was changed or can't be divided must stay as it is.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { BUILT_IN_AGENTS_DIR } from '../../storage/personas/index.ts';
import { upgradeDefaultAgent } from './upgrade.ts';

const SOURCE = join(BUILT_IN_AGENTS_DIR, 'agent-101-gongzuo.md');
const next = readFileSync(SOURCE, 'utf8');
const previous = readFileSync(join(BUILT_IN_AGENTS_DIR, 'legacy', 'agent-101-gongzuo-v1.0.md'), 'utf8');

let folder: string;
let installed: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-upgrade-'));
  installed = join(folder, 'agent-101-gongzuo.md');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** What the user has made of a file: another model, a name in the user's chapter, a lesson. */
const used = (text: string) =>
  `${text.replace('llmId: null', 'llmId: own').replace(/- 称呼：/, '- 称呼：老陈')}\n- 报告放在 reports\n`;

// With `\r\n` the file must still match the earlier version, as line ends are unified before the
// comparison.
test.each(['\n', '\r\n'])('renews the chapters of the system and keeps those of the user (%j)', lineEnd => {
  writeFileSync(installed, used(previous).replaceAll('\n', lineEnd));
  expect(upgradeDefaultAgent(SOURCE, installed)).toBe('upgraded');
  const upgraded = readFileSync(installed, 'utf8');
  // Splits before each heading, so a chapter keeps its own heading and the first part is the front
  // matter.
  const chapters = (text: string) => text.split(/^(?=# |## )/m);
  // The parts that belong to the user, which therefore need not equal the shipped ones.
  const kept = ['## §3', '---', '# Experience'];
  for (const chapter of chapters(next).filter(part => !kept.some(start => part.startsWith(start)))) {
    expect(upgraded).toContain(chapter);
  }
  expect(chapters(upgraded)[0]).toBe(chapters(used(previous))[0]);
  expect(upgraded).toContain('- 称呼：老陈');
  expect(upgraded.endsWith('- 报告放在 reports\n')).toBe(true);
  // A second run finds the new chapters in place and has nothing to do.
  expect(upgradeDefaultAgent(SOURCE, installed)).toBe('current');
});

// The first case changes the fingerprint; the other two lack a heading or the opening `---`, so
// reading the sections throws, which also counts as customized.
test.each([
  ['a changed chapter', previous.replace('结果', '过程')],
  ['no chapter of the user', previous.replace('## §3 USER 雇主索引', '## §3')],
  ['no front matter', previous.slice(4)],
])('leaves a file with %s alone', (_what, content) => {
  writeFileSync(installed, content);
  expect(upgradeDefaultAgent(SOURCE, installed)).toBe('customized');
  expect(readFileSync(installed, 'utf8')).toBe(content);
});
