/*
 * Runs the backend as a real child process and checks from outside how it starts, refuses to
 * start, and ends. Evidence is what a process leaves behind: exit codes, printed output, HTTP
 * answers, and the lock, pid and port files in its data directory. Backends are mostly held with
 * "await using", which ends them when the test leaves the block, also after a failed expectation.
 * The last two tests cover the other ways to run it: under a shell that sends messages, and inside
 * a host program.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startBackend, type TestBackend } from '../testing/backend.ts';

/**
 * An absolute path, because a script given by --eval resolves relative imports against the working
 * directory.
 */
const ENTRY = join(import.meta.dirname, 'index.ts');
const lockOf = ({ dataDir }: TestBackend) => join(dataDir, '.server.lock');

// A lock naming process 2147483000 is planted before the start. The backend has to take it over as
// a leftover and write its own pid into it, instead of refusing to run.
test('starts, announces itself and stops in order', async () => {
  await using backend = await startBackend({
    prepare: dataDir => writeFileSync(join(dataDir, '.server.lock'), '2147483000'),
  });
  expect(await backend.json('/health/startup')).toMatchObject({ phase: 5, ready: true });
  expect(readFileSync(lockOf(backend), 'utf8')).toBe(String(backend.process.pid));
  expect(readFileSync(join(backend.dataDir, 'pids', 'backend.pid'), 'utf8')).toBe(
    String(backend.process.pid),
  );

  // An open stream may hold up the end, but not for long.
  await backend.events();
  // The event stream opened above is still connected, so an end that waited for all clients would
  // hang here.
  expect(await backend.stop()).toBe(0);
  expect(existsSync(lockOf(backend))).toBe(false);
  expect(existsSync(join(backend.dataDir, 'pids', 'backend.pid'))).toBe(false);
  // The port file outlives the process, unlike the lock and the pid file: the next start reads its
  // old address from what is left in the data directory.
  expect(readFileSync(join(backend.dataDir, '.server-port'), 'utf8')).toBe(new URL(backend.url).port);
});

// The second process gets the same data directory and must leave it before it registers any
// clean-up; otherwise its end would remove the files of the first.
test('refuses to run beside a live backend', async () => {
  await using first = await startBackend();
  await expect(startBackend({ dataDir: first.dataDir })).rejects.toThrow(
    /ended with code 1:\n\[Lock\] Morlith is already running/,
  );
  // Port file and lock still name the first backend, so the refused one has written nothing over
  // them.
  expect(readFileSync(join(first.dataDir, '.server-port'), 'utf8')).toBe(new URL(first.url).port);
  expect(readFileSync(lockOf(first), 'utf8')).toBe(String(first.process.pid));
});

// Port 0 lets the system choose a free port, which this test then keeps occupied. A port demanded
// through PORT is not replaced by another one: the start fails and says so.
test('says that its port is taken', async () => {
  const other = createServer().listen(0, '127.0.0.1');
  await once(other, 'listening');
  const PORT = String((other.address() as AddressInfo).port);
  // The s flag lets the dots run across line breaks, since the code, the error and the advice
  // stand on different lines of the output.
  await expect(startBackend({ env: { PORT } })).rejects.toThrow(
    /ended with code 1.*EADDRINUSE.*choose another one with PORT/s,
  );
  other.close();
});

// The test makes the directory itself, since it has to read the file after the failed start and
// removes the folder afterwards.
test('says what to do about a damaged database, and leaves it as it is', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-damaged-'));
  const file = join(dataDir, 'db', 'morlith.db');
  mkdirSync(dirname(file));
  writeFileSync(file, 'noise');
  await expect(startBackend({ dataDir })).rejects.toThrow(
    /ended with code 1.*Put a saved copy in its place/s,
  );
  // The start must end without replacing or rewriting the file, so that whatever can be rescued
  // from it is still there.
  expect(readFileSync(file, 'utf8')).toBe('noise');
  rmSync(dataDir, { recursive: true });
});

// SQLite opens a file of zero bytes as a new, empty database, so without a check of its own the
// start would succeed and show a workbench without its data. The agent's file beside it tells that
// this folder has been in use.
test('takes an emptied database for a damaged one, and not for a new workbench', async () => {
  const prepare = (dataDir: string) => {
    for (const folder of ['agents', 'db']) mkdirSync(join(dataDir, folder), { recursive: true });
    writeFileSync(join(dataDir, 'agents', 'agent-001.md'), '');
    writeFileSync(join(dataDir, 'db', 'morlith.db'), '');
  };
  await expect(startBackend({ prepare })).rejects.toThrow('is empty');
});

// A remembered address is a preference, not a demand: if it is taken, the backend moves to another
// port, where a port given through PORT would make it fail.
test('comes back at the address of the last time, unless that is taken meanwhile', async () => {
  await using first = await startBackend();
  const { dataDir, url } = first;
  await first.stop();
  // The inner block ends the second backend before its port is occupied below.
  {
    await using second = await startBackend({ dataDir });
    expect(second.url).toBe(url);
  }
  const other = createServer().listen(Number(new URL(url).port), '127.0.0.1');
  await once(other, 'listening');
  await using third = await startBackend({ dataDir });
  expect(third.url).not.toBe(url);
  other.close();
});

// The fault is loaded into the child through NODE_OPTIONS as a data URL and throws from a signal
// handler, where no code of the backend can catch it. It is URL-encoded because NODE_OPTIONS is
// split at spaces.
test('ends with code 1 after an error that nobody caught', async () => {
  const fault = 'process.once("SIGUSR2", () => { throw new Error("unforeseen") })';
  await using backend = await startBackend({
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(fault)}` },
  });
  // Here stop() sends the signal that sets off the fault, and returns the exit code.
  expect(await backend.stop('SIGUSR2')).toBe(1);
  expect(backend.output()).toContain('[FATAL] Uncaught exception: Error: unforeseen');
  // The lock is gone, so the process went through the ordered shutdown and did not simply break
  // off.
  expect(existsSync(lockOf(backend))).toBe(false);
});

// Messages of an unknown type, or without one, must be passed over. They arrive in the order sent,
// and waiting for the last to go out means that the language has left before the request does.
test('under a shell it speaks its language and ends when it is asked to', async () => {
  await using backend = await startBackend({ withShell: true });
  const { process: child } = backend;
  child.send({ type: 'unknown' });
  child.send({ type: 'set-locale', locale: 'zh-CN' });
  await new Promise(resolve => child.send({}, resolve));
  // The Chinese answer shows that the new language holds for requests without a restart.
  expect(await backend.json('/api/adapter/test', { body: { type: 'crewai' } })).toMatchObject({
    message: 'CrewAI 服务正常',
  });

  child.send({ type: 'shutdown' });
  // No exit code is checked: under a shell the process ends by killing itself, which reports none
  // of its own choosing.
  await once(child, 'exit');
  expect(existsSync(lockOf(backend))).toBe(false);
});

// The host starts and stops the backend through its exported functions, as a desktop program
// without a message port. This is the one case in which shutdown() leaves the process running.
test('runs inside a host program, which goes on after it', async () => {
  const host = spawn(
    process.execPath,
    [
      '--input-type=module',
      '--eval',
      `
      const { start, shutdown } = await import('${ENTRY}');
      await start();
      await shutdown();
      console.log('The host is alive');`,
    ],
    { env: { ...process.env, VANTREL_DESKTOP: '1', PORT: '0', SHELL: '/bin/false' } },
  );
  // Reads until the output closes, so it also waits for the host's last line.
  const output = Buffer.concat(await Array.fromAsync(host.stdout)).toString();
  expect(output).toContain('[Shutdown] Cleanup complete\nThe host is alive');
  // The host calls no exit, so code 0 also shows that no timer or server of the backend keeps it
  // alive. The exit may have come before this line; then exitCode is set already and there is no
  // event left to wait for.
  expect(host.exitCode ?? (await once(host, 'exit'))[0]).toBe(0);
});
