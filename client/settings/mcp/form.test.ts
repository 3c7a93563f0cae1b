import { expect, test } from 'vitest';
import { finishForm, formOf, type McpForm } from './form.ts';

const form = (fields: Partial<McpForm>): McpForm => ({
  ...formOf(),
  name: 'files',
  url: 'http://a.test',
  ...fields,
});

test('reads arguments and variables as they are typed', () => {
  const typed = form({ argsText: 'a, b\nc\n', envText: 'A = 1\nB=x=y\n=z\nC\nA=2' });
  expect(finishForm(typed)).toMatchObject({
    server: { args: ['a', 'b', 'c'], env: { A: '2', B: 'x=y' }, headers: {}, transport: 'sse' },
  });
});

test('a stored server keeps what its text form can’t say', () => {
  const stored = {
    name: 'db',
    command: 'db',
    args: ['--in=a,b'],
    env: { PEM: 'one\ntwo' },
    transport: 'stdio',
  };
  const typed = formOf(stored);
  expect(finishForm({ ...typed, argsText: `${typed.argsText}\n-v` }, stored)).toMatchObject({
    server: { args: ['--in=a,b', '-v'], env: { PEM: 'one\ntwo' } },
  });
});

test.each([
  [{ headersText: '{' }, 'headersInvalid'],
  [{ headersText: '3' }, 'headersInvalid'],
  [{ name: ' ' }, 'fillName'],
  [{ url: ' ' }, 'urlRequired'],
  [{ transport: 'stdio' }, 'commandRequired'],
])('refuses %j', (fields, problem) => {
  expect(finishForm(form(fields))).toEqual({ problem });
});
