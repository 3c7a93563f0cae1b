/*
 * Checks how typed text becomes an address: without a scheme, this computer's own places get http
 * and others https; schemes besides these two are refused.
 */
import { expect, test } from 'vitest';
import { findPage } from './findPage.ts';

test.each([
  ['shop.test/cart', 'https://shop.test/cart'],
  ['HTTP://shop.test', 'http://shop.test/'],
  ['localhost:7900', 'http://localhost:7900/'],
  ['127.0.0.1:7900/a', 'http://127.0.0.1:7900/a'],
  ['localhost.shop.test', 'https://localhost.shop.test/'],
  ['ftp://shop.test', undefined],
  ['file:///etc/hosts', undefined],
  ['', undefined],
])('%j leads to %s', (typed, address) => {
  // A refusal is null, which the optional chaining turns into undefined.
  expect(findPage(typed)?.href).toBe(address);
});
