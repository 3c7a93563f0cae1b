/*
 * Gathers the quoted Chinese sentences from the sources of the browser and runs them through
 * inLanguage in both languages. Since the sources are scanned, a new refusal without an English
 * sentence fails here.
 */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import { inLanguage } from './inLanguage.ts';

const ROOT = join(import.meta.dirname, '..', '..', '..');
const FOLDERS = [
  'server/shared/rules/pageControl',
  'server/services/browser',
  'desktop/browser',
  'client/apps/host/web',
];
const OTHERS = /test\.ts$|sensitiveWords\.ts$|english\.ts$/;

afterAll(() => setLocale('system'));

test('whatever is refused in a browser is said in the language of the workbench', () => {
  const files = globSync(`{${FOLDERS.join()}}/**/*.{ts,js}`, { cwd: ROOT }).filter(
    file => !OTHERS.test(file),
  );
  // A filled-in value becomes 7, so that a template matches the pattern of its sentence as a
  // finished message would.
  const sentences = files.flatMap(file =>
    [...readFileSync(join(ROOT, file), 'utf8').matchAll(/(['`])([^'`\n]*\p{Script=Han}[^'`\n]*)\1/gu)].map(
      ([, , text]) => text!.replace(/\$\{[^}]*\}/g, '7'),
    ),
  );
  // Without this, a wrong folder or pattern would leave nothing to compare, and the test would
  // pass.
  expect(sentences.length).toBeGreaterThan(90);
  setLocale('zh-CN');
  expect(sentences.map(inLanguage)).toEqual(sentences);
  setLocale('en-US');
  expect(sentences.map(inLanguage).filter(text => /\p{Script=Han}/u.test(text))).toEqual([]);
  expect(inLanguage('没有这个选项，可选：Moss green、Sky blue')).toBe(
    'There is no such option. Choose one of: Moss green, Sky blue',
  );
});
