/*
 * Runs form text through finishForm and checks what it parses, what it takes over from a stored
 * entry and which problem it reports. The cases start from the defaults of formOf, so the
 * transport is "sse" unless a row sets it.
 */
import { expect, test } from 'vitest';
import { finishForm, formOf, type McpForm } from './form.ts';

const form = (fields: Partial<McpForm>): McpForm => ({
  ...formOf(),
  name: 'files',
  url: 'http://a.test',
  ...fields,
});

test('reads arguments and variables as they are typed', () => {
  // Only the first "=" splits a line, so B keeps "x=y"; "=z" lacks a name and "C" lacks a value,
  // and the later A wins.
  const typed = form({
    argsText: ' --caps=vision,pdf\n/My Files/a b\n\n--title=a b\n',
    envText: 'A = 1\nB=x=y\n=z\nC\nA=2',
  });
  expect(finishForm(typed)).toMatchObject({
    server: {
      args: ['--caps=vision,pdf', '/My Files/a b', '--title=a b'],
      env: { A: '2', B: 'x=y' },
      headers: {},
      transport: 'sse',
    },
  });
});

test('a stored server keeps what its text form can’t say', () => {
  const stored = {
    name: 'db',
    command: 'db',
    args: ['-y old', 'one\ntwo'],
    env: { PEM: 'one\ntwo' },
    transport: 'stdio',
  };
  const typed = formOf(stored);
  // Both texts still equal what the stored values write, so those are reused before "-y old" could
  // be refused as joined.
  expect(finishForm({ ...typed, name: 'new' }, stored)).toMatchObject({
    server: { name: 'new', args: stored.args, env: stored.env },
  });
});

test.each([
  [{ headersText: '{' }, 'headersInvalid'],
  [{ headersText: '3' }, 'headersInvalid'],
  [{ name: ' ' }, 'fillName'],
  [{ url: ' ' }, 'urlRequired'],
  [{ transport: 'stdio' }, 'commandRequired'],
  [{ transport: 'stdio', command: 'npx', argsText: '-y @scope/package' }, 'argumentsJoined'],
])('refuses %j', (fields, problem) => {
  expect(finishForm(form(fields))).toMatchObject({ problem });
});
