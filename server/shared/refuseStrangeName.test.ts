/*
 * Runs `refuseStrangeName` over Windows paths with the platform passed in, so the outcome doesn't
 * hang on the machine that runs the tests.
 */
import { expect, test } from 'vitest';
import { refuseStrangeName } from './refuseStrangeName.ts';

test.each([
  ['C:\\Users\\Jane Doe\\Meeting 10:30.md', 'Meeting 10:30.md'],
  ['C:\\notes\\config.json::$DATA', 'config.json::$DATA'],
  ['\\\\?\\C:\\notes\\why?.md', 'why?.md'],
  ['C:\\notes\\NUL.txt', 'NUL.txt'],
  ['C:\\aux\\a.md', 'aux'],
  ['C:\\Users\\Jane Doe\\console.md', null],
  ['\\\\server\\share\\Übersicht (1).md', null],
  ['C:/notes/com10.md', null],
])('on Windows, %s is refused for %j, and nowhere else', (path, name) => {
  const refuse = () => refuseStrangeName(path, 'win32');
  // Vitest looks for this string within the message, so the advice after the name may change
  // freely.
  if (name === null) expect(refuse).not.toThrow();
  else expect(refuse).toThrow(`No file on Windows can be called "${name}"`);
  expect(() => refuseStrangeName(path, 'linux')).not.toThrow();
});
