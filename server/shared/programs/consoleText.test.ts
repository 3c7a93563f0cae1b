import { expect, test } from 'vitest';
import { readerFor } from './consoleText.ts';
import { decodeOutput } from './output.ts';

/** As a Western Windows has them. */
const read = readerFor('850', '1252');

test.each([
  ['what the console prints', 'Meine \x9abersicht\r\n', 'Meine Übersicht\r\n'],
  ['what programs with windows print', 'K\xe4se f\xfcr Jos\xe9, \x93gr\xfcn\x94', 'Käse für José, “grün”'],
  ['a name that ends the output', 'Fu\xe1', 'Fuß'],
  ['UTF-8 that was cut within a character', '\xc3\x9cber 5 \xe2\x82', 'Über 5 '],
  ['both in one output', 'Stra\xe1e\nK\xe4se f\xfcr\n\x8epfel\n', 'Straße\nKäse für\nÄpfel\n'],
  ['UTF-8 beside it', '\xc3\x9cbersicht\nMen\x81\n', 'Übersicht\nMenü\n'],
  ['the lines of a tree', '\xc3\xc4\xc4\xc4Caf\x82\n\xb3   \xc0\xc4\xc4\xc4a\n', '├───Café\n│   └───a\n'],
  ['a Chinese text', '\xc4\xe3\xba\xc3\xa3\xac\xb5\xda 1 \xd2\xb3', '你好，第 1 页'],
])('reads %s', (_what, bytes, text) => {
  expect(read(Buffer.from(bytes, 'latin1'))).toBe(text);
});

test('reads as ever where consoles have no page of their own', () => {
  expect(readerFor('936', '936')).toBe(decodeOutput);
});
