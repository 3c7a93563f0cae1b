import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { oneSpelling } from '../../config.ts';
import { throughShell } from './commandFile.ts';
import { runProgram } from './runProgram.ts';

const ARGUMENTS: [given: string, written: string][] = [
  ['--name=tea', '"--name=tea"'],
  ['-y', '-y'],
  ['', '""'],
  ['{"a": "b c"}', '"{""a"": ""b c""}"'],
  ['C:\\Users\\Jane Doe\\', '"C:\\Users\\Jane Doe\\\\"'],
  ['{"a&calc": "\\"|more"}', '"{""a&calc"": ""\\\\""|more""}"'],
  ['%PATH%', '"%PATH%"'],
  ['a & calc', '"a & calc"'],
  ['^!你好', '"^!你好"'],
];
const given = ARGUMENTS.map(([text]) => text);

test('the shell of Windows finds no sign of its own in the arguments of a command file', () => {
  const file = 'C:\\Program Files\\nodejs\\npx.cmd';
  const start = { command: 'npx', args: given, options: { env: { PATH: 'C:\\' } } };
  const { command, args, options } = throughShell(file, start);
  expect([command, args, options.shell]).toEqual(['%VANTREL_COMMAND%', [], true]);
  const written = [`"${file}"`, ...ARGUMENTS.map(([, text]) => text)].join(' ');
  expect(options.env).toEqual({ PATH: 'C:\\', VANTREL_COMMAND: written });
  expect(() => throughShell(file, { ...start, args: ['a\ncalc'] })).toThrow('line break');
});

test.runIf(process.platform === 'win32')('a command file gets its arguments whole', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'Jane Doe '));
  writeFileSync(join(folder, 'tell.js'), 'console.log(JSON.stringify(process.argv.slice(2)))');
  writeFileSync(join(folder, 'tool.cmd'), '@echo off\r\nnode "%~dp0tell.js" %*\r\n');
  const end = await runProgram(join(folder, 'tool'), given, { timeoutMs: 20_000 });
  expect(end).toMatchObject({ code: 0, stdout: `${JSON.stringify(given)}\n` });
  rmSync(folder, { recursive: true });
});

test('on Windows, a variable has one value, whatever its spelling', () => {
  const variables = { Path: 'C:\\Windows', SystemRoot: 'C:\\Windows', PATH: 'C:\\tools' };
  expect(oneSpelling(variables, 'win32')).toEqual({ PATH: 'C:\\tools', SYSTEMROOT: 'C:\\Windows' });
  expect(oneSpelling(variables, 'linux')).toBe(variables);
});
