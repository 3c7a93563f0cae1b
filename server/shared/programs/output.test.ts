import { expect, test } from 'vitest';
import { decodeOutput, outputReader } from './output.ts';

/** `你好，第 1 页`, as programs on a Chinese Windows write it. */
const GBK = Buffer.from('c4e3bac3a3acb5da203120d2b3', 'hex');

test.each([
  ['UTF-8', Buffer.from('你好 é'), 'gbk', '你好 é'],
  ['UTF-8 that was cut within a character', Buffer.from('Price: 5 €').subarray(0, -1), 'gbk', 'Price: 5 '],
  ['GBK', GBK, 'gbk', '你好，第 1 页'],
  ['GBK elsewhere', GBK, undefined, '你好，第 1 页'],
  ['GBK that ends like a character of UTF-8', GBK.subarray(0, 4), undefined, '你好'],
  ['a single character in GBK', Buffer.from('cac7', 'hex'), 'gbk', '是'],
  ['what Western programs write', Buffer.from('Übersicht', 'latin1'), undefined, 'Übersicht'],
])('an output in %s is read as what it says', (_kind, bytes, usual, text) => {
  expect(decodeOutput(bytes, usual)).toBe(text);
});

test.each([Buffer.from('你好 €\nЖ 你'), Buffer.concat([GBK, Buffer.from('\n'), GBK])])(
  'no character is torn, in whatever pieces it arrives',
  bytes => {
    const reader = outputReader();
    const lines = Array.from(bytes, (_byte, at) => reader.read(bytes.subarray(at, at + 1)));
    expect(lines.join('') + reader.rest()).toBe(decodeOutput(bytes));
    expect(decodeOutput(bytes)).toMatch(/^你好.*\n/);
  },
);
