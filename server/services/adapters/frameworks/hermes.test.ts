import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { HermesAdapter } from './hermesAdapter.ts';

const workingDir = process.env.VANTREL_DATA_DIR!;
const hermesPath = join(workingDir, 'hermes');
const PROFILES = ['Profile', '───────', '* default', '  work', ''].join('\n');
/** Repeats what it was asked; the answer arrives in pieces that cut its characters. */
const PROGRAM = `#!${process.execPath}
const [command, ...rest] = process.argv.slice(2);
if (command === 'profile') process.stdout.write(${JSON.stringify(PROFILES)});
else if (command === 'sessions') console.log('[{"id":"s1"}]');
else if (command === 'insights') console.log('Days: ' + rest[1]);
else if (rest.includes('fail')) {
  console.error('No model is configured');
  process.exitCode = 1;
} else if (command === 'chat' || command === '--profile') {
  const answer = Buffer.from('你好 ' + JSON.stringify(process.argv.slice(2)) + '\\n');
  process.stdout.write(answer.subarray(0, 2));
  setTimeout(() => process.stdout.write(answer.subarray(2)), 50);
}`;
writeFileSync(hermesPath, PROGRAM, { mode: 0o755 });

test('talks to the profiles of the program, to which each prompt goes as it is', async () => {
  const adapter = new HermesAdapter({ hermesPath, workingDir });
  const hear = vi.fn();
  adapter.on('message', hear);
  await expect(adapter.send('work', 'x')).rejects.toThrow('Hermes not connected');
  await adapter.connect();
  expect(await adapter.listAgents()).toMatchObject([
    { id: 'default', isDefault: true, status: 'online' },
    { id: 'work', isDefault: false, connected: true },
  ]);

  expect(await adapter.listSessions()).toEqual([{ id: 's1' }]);
  expect(await adapter.getTokenUsage(3)).toEqual({ raw: 'Days: 3\n' });

  const prompt = `--quiet "$HOME" \`id\` \\ 'x'; exit\n第二行`;
  const args = (...profile: string[]) =>
    `你好 ${JSON.stringify([...profile, 'chat', '-q', prompt, '--quiet'])}`;
  const result = args('--profile', 'work');
  expect(await adapter.send('work', { content: prompt })).toMatchObject({ success: true, result });
  expect(hear).toHaveBeenCalledWith(expect.objectContaining({ from: 'work', content: result }));
  expect(await adapter.send('hermes-default', prompt)).toMatchObject({ result: args() });

  const failure = { success: false, error: 'Hermes failed (1): No model is configured' };
  expect(await adapter.send('', 'fail')).toEqual(failure);
  expect(await adapter.send('', { content: { title: 'Step' } })).toMatchObject({ success: false });
  expect(hear).toHaveBeenCalledTimes(2);
});

test('says that the program is missing', async () => {
  const adapter = new HermesAdapter({ hermesPath: join(workingDir, 'nowhere'), workingDir });
  const report = vi.fn();
  adapter.on('error', report);
  await expect(adapter.connect()).rejects.toThrow('Hermes CLI not found');
  expect([adapter.connected, report.mock.calls.length]).toEqual([false, 1]);
});

test('takes the API server while that is well, and never claims that it has sent a message there', async () => {
  let status = 200;
  const server = createServer(({ url, headers }, res) => {
    const isRight = url === '/base/health' && headers.authorization === 'Bearer secret';
    res.writeHead(isRight ? status : 404).end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/base/`;
  const options = { hermesPath, workingDir, url, token: 'secret' };

  const adapter = new HermesAdapter(options);
  await adapter.connect();
  expect(await adapter.listAgents()).toMatchObject([{ id: 'hermes-default', status: 'online' }]);
  expect(await adapter.send('', 'hello')).toEqual({ success: false, error: 'API mode not implemented yet' });
  status = 503;
  expect(await adapter.healthCheck()).toBe(false);
  const other = new HermesAdapter(options);
  await other.connect();
  expect(await other.listAgents()).toHaveLength(2);
  server.close();
});
