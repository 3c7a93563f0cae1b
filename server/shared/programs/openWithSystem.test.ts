import { expect, test } from 'vitest';
import { runsWhenOpened } from './openWithSystem.ts';

test.each([
  ['win32', 'C:\\work\\server.js', true],
  ['win32', 'C:\\work\\Invoice.pdf.BAT. ', true],
  ['win32', 'C:\\work\\Help.chm', true],
  ['win32', 'C:\\work\\Shop.appref-ms', true],
  ['win32', 'C:\\work\\prices.json', false],
  ['darwin', '/Users/ann/Invoice.command', true],
  ['darwin', '/Users/ann/server.js', false],
  ['linux', '/home/ann/build.sh', false],
] as const)('on %s, opening %s runs it: %s', (platform, path, runs) =>
  expect(runsWhenOpened(path, platform)).toBe(runs),
);
