/*
 * Holds `encodingOf` to a table of bytes, the encoding declared for them and the expected answer,
 * with claims that are missing, vague, wrong or right.
 */
import { expect, test } from 'vitest';
import { encodingOf } from './encoding.ts';

/**
 * Turns each `\xNN` into the one byte of that value.
 */
const bytes = (text: string) => Buffer.from(text, 'latin1');
const GBK = bytes('\xc4\xfa\xba\xc3\xa3\xac\xb1\xa8\xbc\xdb\xbc\xfb\xb8\xbd\xbc\xfe'); // 您好，报价见附件
/**
 * The second byte of a Big5 pair may be plain ASCII, like the `z` here.
 */
const BIG5 = bytes('\xb1z\xa6n\xa1A\xb3\xf8\xbb\xf9\xa8\xa3\xaa\xfe\xa5\xf3'); // 您好，報價見附件
const FRENCH = bytes('la t\xe9l\xe9vision d\xe9c\xe9d\xe9e, \xe0 c\xf4t\xe9');

// The cut text has ten whole characters and one error, few enough to remain UTF-8. The 70,000
// bytes of ASCII exceed the sample of 65,536, so the Chinese is found only by searching for the
// first byte above `0x7f`.
test.each([
  ['GBK without a word', GBK, undefined, 'gb18030'],
  ['GBK that claims to be ASCII', GBK, 'us-ascii', 'gb18030'],
  ['GBK that claims to be Western', GBK, 'iso-8859-1', 'gb18030'],
  ['Big5 without a word', BIG5, undefined, 'big5'],
  ['Big5 that claims to be UTF-8', BIG5, 'utf-8', 'big5'],
  ['French without a word', FRENCH, undefined, 'windows-1252'],
  ['German without a word', bytes('Gr\xf6\xdfe f\xfcr \xc4\xd6\xdc'), 'utf-8', 'windows-1252'],
  ['UTF-8 that claims to be Western', Buffer.from('né à 你'), 'iso-8859-1', 'utf-8'],
  ['UTF-8 in HTML that claims to be GBK', Buffer.from('<meta charset=gbk>报价'), undefined, 'utf-8'],
  ['UTF-8 cut within a character', Buffer.from('报价见附件，谢谢合作！').subarray(0, -1), 'utf-8', 'utf-8'],
  [
    'Russian HTML that says so itself',
    bytes('<meta charset="windows-1251">\xcf\xf0\xe8'),
    'us-ascii',
    'windows-1251',
  ],
  ['two characters that could be UTF-8', bytes('\xc1\xaa\xcd\xa8'), 'gb2312', 'gbk'],
  ['GBK far behind the beginning', Buffer.concat([Buffer.alloc(70_000, 'a,'), GBK]), undefined, 'gb18030'],
  ['UTF-16 with its mark', bytes('\xff\xfe\x60\x4f'), undefined, 'utf-16le'],
  ['Japanese in seven bits', bytes('\x1b$B$3$s\x1b(B'), 'iso-2022-jp', 'iso-2022-jp'],
])('%s', (_what, text, declared, encoding) => expect(encodingOf(text, declared)).toBe(encoding));
