// @vitest-environment jsdom
import { afterEach, describe, expect, test, vi } from 'vitest';
import { loadLaterTexts, resolveClientLocale, translate } from './i18n.ts';

afterEach(() => vi.restoreAllMocks());

// Only an empty setting or "system" asks the browser, whose tag is lowercased first, so "ZH-HK"
// counts as Chinese. Any other setting decides alone: whatever isn't exactly "en-US" gives zh-CN,
// even "en".
test.each([
  ['system', 'zh-TW', 'zh-CN'],
  ['', 'ZH-HK', 'zh-CN'],
  ['system', 'en-GB', 'en-US'],
  ['system', 'fr', 'en-US'],
  ['en-US', 'zh-CN', 'en-US'],
  ['zh', 'en-US', 'zh-CN'],
  ['en', 'en-US', 'zh-CN'],
])('the setting "%s" in a browser that speaks %s gives %s', (setting, browser, locale) => {
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(browser);
  expect(resolveClientLocale(setting)).toBe(locale);
});

test('later texts join the first ones of their group', async () => {
  await loadLaterTexts();
  const params = { msg: 'x' };
  const texts = ['chat.hooks.title', 'chat.hooks.loadFailed'].map(key => translate(key, params));
  expect(texts).toEqual(['Triggers', 'Failed to load: x']);
});

test('one is counted as one', async () => {
  await loadLaterTexts();
  const count = (n: number) => [
    translate('chat.hooks.fireCount', { count: n }),
    translate('library.entries.pagination', { total: n, current: 1, pages: 1 }),
  ];
  expect(count(1)).toEqual(['Fired 1 time', '1 entry, page 1/1']);
  // The number is compared as a whole with "1", so 11 stays plural. The page numbers come after
  // the choice is made and don't change it.
  expect(count(11)).toEqual(['Fired 11 times', '11 entries, page 1/1']);
});

describe('the texts of both languages', () => {
  type Texts = { [key: string]: string | Texts };
  const files = import.meta.glob<Texts>('../*/texts/**/*.ts', { eager: true, import: 'default' });
  const flatten = (texts: Texts, path = ''): [string, string][] =>
    Object.entries(texts).flatMap(([key, text]) =>
      typeof text === 'string' ? [[`${path}${key}`, text]] : flatten(text, `${path}${key}.`),
    );
  // Only keys and the names of placeholders are compared, sorted because word order differs
  // between languages: "{total} of {n}" under `a.b` becomes "a.b {n} {total}".
  const describeTexts = (texts?: Texts) =>
    flatten(texts ?? {})
      .map(([key, text]) => `${key} ${(text.match(/\{\w+\}/g) ?? []).sort().join(' ')}`)
      .sort();

  test.each(Object.keys(files).filter(path => path.endsWith('zh-CN.ts')))(
    '%s has the same keys and placeholders in English',
    path => {
      // Where the English file doesn't exist this is undefined, which counts as no texts, so a
      // Chinese file with any text fails.
      const english = files[path.replace('zh-CN', 'en-US')];
      expect(describeTexts(files[path])).toEqual(describeTexts(english));
    },
  );
});
