/*
 * Checks the catalogues and the lookup in `index.ts` against each other. The first test flattens
 * both languages to dotted keys with their placeholders and compares the results, so a text added
 * to one language alone fails here. The second runs `t` and `resolveLocale` through both
 * languages, unfilled placeholders, unknown keys and unsupported locales. The language is module
 * state that both tests share, so it is put back after each.
 */
import { afterEach, expect, test } from 'vitest';
import { type Catalogue, resolveLocale, setLocale, t } from './index.ts';
import enUS from './locales/en-US/index.ts';
import zhCN from './locales/zh-CN/index.ts';

// `setLocale` writes a variable of the module, so a language chosen in one test would still hold
// in the next. 'system' is the value that variable starts with.
afterEach(() => setLocale('system'));

/** Each key with the placeholders of its text. */
function outline(catalogue: Catalogue, prefix = ''): Record<string, string[]> {
  // Nested groups are flattened by recursion: `{ mail: { proxy: { closed: 'Mail is closing' } } }`
  // becomes `{ 'mail.proxy.closed': [] }`. The set and the sorting let a translation repeat its
  // placeholders or use them in another order. A text without any makes `match` return null, which
  // gives an empty set.
  return Object.assign(
    {},
    ...Object.entries(catalogue).map(([name, value]) =>
      typeof value === 'string'
        ? { [prefix + name]: [...new Set(value.match(/\{\w+\}/g))].sort() }
        : outline(value, `${prefix}${name}.`),
    ),
  );
}

// A key that only zh-CN has would show Chinese text to an English user, as `t` falls back to that
// catalogue. One that only en-US has would show the bare key to a Chinese user.
test('both catalogues hold the same keys and placeholders', () => {
  expect(outline(enUS)).toEqual(outline(zhCN));
});

test('fills in texts of the current language', () => {
  setLocale('en-US');
  // As a plain replacement string, `$&` and `$'` would be expanded by `replaceAll`. `t` passes a
  // function instead, so the value goes in as it is.
  expect(t('workflow.error.sendFailed', { msg: "$& costs $1 and $'" })).toBe(
    "Send failed: $& costs $1 and $'",
  );
  // A placeholder without a parameter stays visible in the text; it is neither emptied nor an
  // error.
  expect(t('workflow.error.sendFailed')).toBe('Send failed: {msg}');
  setLocale('zh-CN');
  expect(t('crew.unknownError')).toBe('未知错误');
  // `t` gives the key back when it finds no text. 'workflow.error' leads to a group and not to a
  // string, 'no.such.key' fails at its first part, and 'api.constructor' would reach an inherited
  // property if `lookUp` didn't ask for own ones.
  for (const unknown of ['workflow.error', 'no.such.key', 'api.constructor'])
    expect(t(unknown)).toBe(unknown);
  // The tests run under an English system.
  expect(['zh-CN', 'en-US', 'system', 'fr-FR', undefined].map(resolveLocale)).toEqual([
    'zh-CN',
    'en-US',
    'en-US',
    'en-US',
    'en-US',
  ]);
});
