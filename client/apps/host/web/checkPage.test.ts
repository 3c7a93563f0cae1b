/*
 * Feeds console messages and their sources to faultIn and compares the type of fault, with null
 * for none.
 */
import { expect, test } from 'vitest';
import { faultIn } from './checkPage.ts';

const script = 'http://127.0.0.1:4000/app-runtime/a/ui-vendor/app.js';
// The module script message counts even without a source, whereas a failed resource counts only if
// its address ends like a script, which b.png does not.
test.each([
  ['Uncaught TypeError: x is not a function', script, 'error'],
  ['Uncaught (in promise) Error: no rent', script, 'error'],
  ['Failed to load resource: the server responded with a status of 404 (Not Found)', script, 'missing'],
  ['Failed to load module script: Expected a JavaScript module script', '', 'missing'],
  ['Failed to load resource: the server responded with a status of 404 (Not Found)', 'http://a/b.png', null],
  ['Uncaught ResizeObserver loop completed with undelivered notifications.', script, null],
  ['Something that the page has written', script, null],
])('the console says %j of %s: %s', (message, sourceId, type) => {
  expect(faultIn({ message, sourceId })?.type ?? null).toBe(type);
});
