import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { agentTools, callTool } from '../../../../testing/agentTools.ts';
import { waitUntil } from '../../../../testing/backend.ts';
import { unixTest } from '../../../../testing/unixTest.ts';
import { runProgram } from '../../../shared/programs/runProgram.ts';
import { ToolFailure } from '../../session/toolRegistry.ts';

const { call, ctx } = agentTools();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-scripts-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

function script(name: string, text: string): string {
  const path = join(folder, name);
  writeFileSync(path, text);
  return path;
}

test('run_script hands over the words of its arguments', async () => {
  const file_path = script('args.js', 'console.log(JSON.stringify(process.argv.slice(2)))');
  expect(await call('run_script', { file_path, args: 'one "two three"  --n="4 5" \'' })).toBe(
    `[stdout]\n["one","two three","--n=\\"4 5","'"]\n`,
  );
});

unixTest.each([
  ['printf a; printf b >&2', '[stdout]\na\n\n[stderr]\nb'],
  ['true', '(no output)'],
  ['printf a; exit 3', '[stdout]\na\n\n[exit code: 3]'],
  ['exit 3', '[exit code: 3]'],
  ['kill -9 $$', 'Error: The process was ended by SIGKILL'],
  ['cat', '(no output)'],
  ['head -c 8192 /dev/zero | tr "\\0" x', `[stdout]\n${'x'.repeat(8192)}`],
  [
    'head -c 20000000 /dev/zero | tr "\\0" x',
    `[stdout]\n${'x'.repeat(8192)}\n…[output truncated; for the rest, write it to a file and read that]`,
  ],
  // A server that an agent leaves running, with its output elsewhere, outlives the command.
  ['sleep 5 >/dev/null 2>&1 & echo on', '[stdout]\non\n'],
  // What the plain shell of many systems doesn't know.
  ['[[ a == a* ]] && source /dev/null && echo {1..3}', '[stdout]\n1 2 3\n'],
])('the shell command %s answers with its outputs and its end', async (command, answer) => {
  expect(await call('shell_command', { command })).toBe(answer);
});

unixTest.each([
  ['exit 3', '[exit code: 3]'],
  ['kill -9 $$', 'Error: The process was ended by SIGKILL'],
])('the command %s has failed', async (command, said) => {
  await expect(callTool(ctx, 'shell_command', { command })).rejects.toThrow(new ToolFailure(said));
});

test('what can not run is refused in words', async () => {
  const text = script('a.TXT', '');
  const supported = 'Supported: .py, .js, .sh, .rb';
  expect(await call('run_script', { file_path: text })).toBe(
    `Error: Unsupported file type '.txt'. ${supported}`,
  );
  expect(await call('run_script', { file_path: join(folder, 'none.js') })).toMatch(/^Error: File not found/);
  expect(await call('run_script', { file_path: '/etc/x.sh' })).toBe(
    'Error executing script: Access denied: system path',
  );
  expect(await call('run_script', { file_path: text, args: ['a'] })).toBe('Error: args must be a string');
  expect(await call('shell_command', {})).toBe('Error: command must be a non-empty string');
  expect(await runProgram('no-such-interpreter', [], { timeoutMs: 1000 })).toMatchObject({ code: 'ENOENT' });
});

test('a missing interpreter is told in words', async () => {
  const file_path = script('tell.py', 'console.log("Übersicht 你好")');
  await runProgram('node', ['-v'], { timeoutMs: 10_000 });
  vi.stubEnv('PATH', folder);
  expect(await call('run_script', { file_path })).toMatch(/^Error: this machine has no program .*python3\)/);
  vi.unstubAllEnvs();
});

test.runIf(process.platform === 'win32')(
  'Python is found under the name that it has on Windows',
  async () => {
    script('python.cmd', '@echo off\r\nnode -e "require(process.argv[1])" %*\r\n');
    vi.stubEnv('PATH', `${folder};${process.env.PATH}`);
    const file_path = script('tell.py', 'console.log("Übersicht 你好", process.argv[2])');
    expect(await call('run_script', { file_path, args: '"a & b"' })).toBe('[stdout]\nÜbersicht 你好 a & b\n');
    vi.unstubAllEnvs();
  },
);

test.runIf(process.platform === 'win32')(
  'names arrive as they are, whoever prints them, and old command files still find theirs',
  async () => {
    const name = 'Meine Übersicht';
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, 'a.txt'), 'found');
    expect(await call('shell_command', { command: `cd /d "${folder}" && dir` })).toContain(name);
    expect(await call('shell_command', { command: `echo ${name}` })).toBe(`[stdout]\n${name}\r\n`);
    const old = join(folder, 'old.cmd');
    writeFileSync(old, '@type "%~dp0Meine \x9abersicht\\a.txt"', 'latin1');
    expect(await call('shell_command', { command: `"${old}"` })).toBe('[stdout]\nfound');
    const windows = script('windows.js', 'process.stdout.write(Buffer.from("Käse für José", "latin1"))');
    expect(await call('shell_command', { command: `node "${windows}"` })).toBe('[stdout]\nKäse für José');
  },
);

/** A program whose grandchild holds the outputs and doesn't end by itself. */
function hanging(): { command: string; grandchild: () => number } {
  const file = join(folder, `pid-${Math.random()}`);
  return {
    command: `sleep 60 & echo $! > ${file}; wait`,
    /** 0 until it runs. */
    grandchild: () => (existsSync(file) ? Number(readFileSync(file, 'utf8')) : 0),
  };
}

const hasEnded = (pid: number) => () => {
  try {
    // A process that nobody has waited for still has an entry.
    return readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return true;
  }
};

unixTest(
  'the time-out ends a program with all it has started, also when something holds the outputs',
  async () => {
    const { command, grandchild } = hanging();
    const file = join(folder, 'escaped.pid');
    const escaped = `setsid sleep 300 & echo $! > ${file}; `;
    const server = `echo Listening on port 5173; ${escaped}${command}`;
    expect(await runProgram(server, [], { shell: true, timeoutMs: 1000 })).toMatchObject({
      hasTimedOut: true,
      stdout: 'Listening on port 5173\n',
    });
    const holder = Number(readFileSync(file, 'utf8'));
    expect(hasEnded(holder)()).toBe(false);
    process.kill(holder);
    await waitUntil(hasEnded(grandchild()));
  },
);

unixTest('cancelling the turn ends a script at once', async () => {
  const { command, grandchild } = hanging();
  const controller = new AbortController();
  const answer = call('run_script', { file_path: script('hang.sh', command) }, { signal: controller.signal });
  await waitUntil(grandchild);
  controller.abort();
  expect(await answer).toBe('已取消');
  await waitUntil(hasEnded(grandchild()));
  expect(await call('shell_command', { command: 'true' }, { signal: controller.signal })).toBe('已取消');
});
