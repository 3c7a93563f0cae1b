/*
 * Runs the connector in a process of its own and controls that process from other command lines.
 * Starting spawns the same script again with `daemon run` and waits until `daemonOf` names the
 * child. Stopping sends SIGTERM, which the running daemon turns into an abort, so that its work
 * can end and its pid file is removed.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, openSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { writeJsonFile } from '../../../../storage/jsonFile.ts';
import { refusal } from '../../refusals.ts';
import type { WeixinConnector } from '../connector.ts';
import { commandOf, daemonOf, isAlive, isConnectorDaemon } from '../otherWriter.ts';
import type { Outcome } from './output.ts';
import type { VantrelClient } from './vantrelClient.ts';

const START_MS = 8000;
const STOP_MS = 10_000;
const LOOK_MS = 200;
const SHOWN_LINES = 100;

export const logFile = (folder: string) => join(folder, 'daemon.log');
const pidFile = (folder: string) => join(folder, 'daemon.pid');

/** Receives and delivers messages until it is asked to end, in place of the workbench. */
export async function runDaemon(folder: string, connector: WeixinConnector, isOnce: boolean): Promise<void> {
  const credentials = connector.login.credentials();
  if (!credentials) throw new Error('请先 login 扫码连接微信');
  const run = new AbortController();
  // `once` takes each listener away after its first signal, so a second signal of the same kind no
  // longer meets this one.
  for (const signal of ['SIGTERM', 'SIGINT']) process.once(signal, () => run.abort());
  writeJsonFile(pidFile(folder), { pid: process.pid });
  try {
    await connector.work(credentials, run.signal, { isOnce });
  } finally {
    // `force` keeps a file that is already gone from raising an error that would hide one from the
    // work above.
    rmSync(pidFile(folder), { force: true });
  }
}

/** Starts the daemon as a process that goes on by itself. */
export async function startDaemon(
  folder: string,
  connector: WeixinConnector,
  client: VantrelClient,
): Promise<Outcome> {
  const running = daemonOf(folder);
  if (running) return { data: { status: 'already_running', daemon: { pid: running } } };
  if (!connector.login.credentials()) throw new Error('请先 login 扫码连接微信');
  await client.health();
  if (Object.keys(connector.settings.current.agents).length === 0) throw new Error('请先 agents sync');

  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // Appends, so the output of earlier runs stays. The mode counts only when the file is created.
  const log = openSync(logFile(folder), 'a', 0o600);
  const options = {
    detached: true,
    stdio: ['ignore', log, log] as ['ignore', number, number],
    windowsHide: true,
  };
  const daemon = spawn(process.execPath, [process.argv[1]!, 'daemon', 'run'], options);
  // Without a listener a failed spawn would throw as an unhandled event. Here it leaves `pid`
  // undefined, the loop below is skipped and the error after it is thrown.
  daemon.on('error', () => {});
  // Lets this command exit while the daemon goes on.
  daemon.unref();
  // At most 40 looks, 200 ms apart; a child that dies early ends the wait at once.
  for (let waited = 0; waited < START_MS && daemon.pid && isAlive(daemon.pid); waited += LOOK_MS) {
    if (daemonOf(folder) === daemon.pid) {
      const { pid } = daemon;
      return { data: { status: 'started', pid, log: logFile(folder) }, text: `已启动，PID ${pid}` };
    }
    await sleep(LOOK_MS);
  }
  throw new Error(`daemon 未正常启动，请查看 ${logFile(folder)}`);
}

export async function stopDaemon(folder: string): Promise<Outcome> {
  const pid = daemonOf(folder);
  if (!pid) return { data: { status: 'stopped' } };
  // Its number may have gone to another program, which is nobody's to end.
  const command = await commandOf(pid);
  if (command !== null && !isConnectorDaemon(command)) throw refusal('weixinUnknownWriter');
  process.kill(pid, 'SIGTERM');
  // `process.kill` only delivers the signal, so the end has to be watched for. After 50 pauses
  // this gives up with an error and leaves the process running; it is never killed by force.
  for (let waited = 0; isAlive(pid); waited += LOOK_MS) {
    if (waited >= STOP_MS) {
      throw new Error(`daemon ${pid} did not stop within 10s; refusing to start a replacement`);
    }
    await sleep(LOOK_MS);
  }
  return { data: { status: 'stopped', pid } };
}

export function readLog(folder: string): string {
  try {
    // The newline at the end of a log counts as one more, empty line, so 99 written lines are
    // shown then. A log that can't be read gives an empty text.
    return readFileSync(logFile(folder), 'utf8').split('\n').slice(-SHOWN_LINES).join('\n');
  } catch {
    return '';
  }
}
