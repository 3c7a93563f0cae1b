/*
 * Checks that withScriptsOf carries a ban on scripts into a file with its own permission, a blank
 * line before its dashes, a space behind the closing ones, or no head.
 */
import { expect, test } from 'vitest';
import { parsePersona } from '../../../storage/personas/index.ts';
import { withScriptsOf } from './personas.ts';

test.each([
  '---\nname: Ann\nallowScriptExecution: allow_all\n---\nWrites.',
  '\n---\nname: Ann\n---\n',
  '---\nname: Ann\n--- \nWrites.\n---\n',
  'Writes.',
])('an agent that may not run scripts may not do so with the file %j either', file => {
  const persona = withScriptsOf(file, '---\nid: ann\nallowScriptExecution: disabled\n---\n');
  expect(parsePersona(persona)).toMatchObject({ allowScriptExecution: 'disabled' });
});
