/*
 * Connects an account by a QR code. A login creates the code and then either returns at once,
 * leaving the caller to poll with `loginStatus`, or polls by itself until the code is confirmed or
 * expired or the time is up. Both ways report through `outcomeOf`.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { WeixinConnector } from '../connector.ts';
import type { LoginResult } from '../login.ts';
import type { Arguments, Outcome } from './output.ts';

/** The service holds each question for as long as 35 seconds. */
const PATIENCE_MS = 40_000;
const LOOK_MS = 1000;
const WAIT_MS = 480_000;

export const connectionOf = ({ login }: WeixinConnector) => ({ connected: login.credentials() !== null });

export async function loginCommand(connector: WeixinConnector, args: Arguments): Promise<Outcome> {
  if (connector.login.credentials() && !args.has('--relogin')) {
    return { data: connectionOf(connector), text: '已连接微信；如需换账号请明确使用 --relogin' };
  }
  await connector.login.create();
  const { qrFile } = connector.login;
  const text = `二维码已生成：${qrFile}\n请用微信扫码，然后执行 login-status（Agent 会代为轮询）。`;
  if (args.has('--no-wait')) return { data: { status: 'waiting', qrPngPath: qrFile }, text };
  // Goes to stderr because stdout carries the result, which programs may parse.
  console.error(text);
  return awaitLogin(connector, WAIT_MS);
}

export async function loginStatus(connector: WeixinConnector, args: Arguments): Promise<Outcome> {
  return { data: outcomeOf(connector, await connector.login.poll(args.option('--code'), PATIENCE_MS)) };
}

async function awaitLogin(connector: WeixinConnector, timeoutMs: number): Promise<Outcome> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const result = await connector.login.poll(undefined, PATIENCE_MS);
    // Looked at only after a poll, so there is at least one, and the last may run past the
    // deadline. Running out of time is no error: the latest status is returned.
    const isOver = result === 'confirmed' || result === 'expired' || Date.now() > deadline;
    if (isOver) return { data: outcomeOf(connector, result) };
    await sleep(LOOK_MS);
  }
}

/**
 * In milliseconds: `--timeout 60000` waits a minute. A missing value, zero or no number means
 * eight minutes.
 */
export const waitCommand = (connector: WeixinConnector, args: Arguments) =>
  awaitLogin(connector, Number(args.option('--timeout')) || WAIT_MS);

function outcomeOf({ login }: WeixinConnector, status: LoginResult) {
  const owner = status === 'confirmed' && login.credentials()?.ilink_user_id;
  return { status, ...(owner ? { owner } : { qrPngPath: login.qrFile }) };
}
