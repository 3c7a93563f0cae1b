import { randomInt } from 'node:crypto';
import { WEIXIN_API_URL } from '../../../config.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { fetchOutside, rootCause } from '../../../shared/outside/index.ts';
import type { WeixinCredentials, WeixinMessage } from './records.ts';

/** The version of the service's own client whose protocol this speaks, and ours. */
const CHANNEL_VERSION = '2.4.9/vantrel-0.3.0';
const BASE_INFO = { channel_version: CHANNEL_VERSION, bot_agent: 'Vantrel/0.3.0' };
const [major = 0, minor = 0, patch = 0] = CHANNEL_VERSION.split('/')[0]!.split('.').map(Number);

/** The service holds a question for news for 35 seconds. Given up then, it would lose what arrives at that moment. */
const UPDATES_MS = 45_000;
const STATUS_MS = 40_000;
const REQUEST_MS = 30_000;

/** The service has refused something. */
export class WeixinRefusal extends Error {
  override name = 'WeixinRefusal';
  readonly code: number;
  /** The service takes nothing for the moment, whatever it is. */
  readonly isBusy: boolean;

  constructor(code: number, message: unknown, status = code) {
    super(`Weixin API ${code}: ${message || 'refused'}`);
    this.code = code;
    this.isBusy = [code, status].some(each => each === 429 || (each >= 500 && each < 600));
  }

  /** Whoever scanned the code has to do so again. */
  get isLoggedOut(): boolean {
    return this.code === -14;
  }
}

/** The service has not answered. */
export class WeixinSilence extends Error {
  override name = 'WeixinSilence';
}

interface Call {
  baseUrl?: string;
  token?: string;
  query?: Record<string, string>;
  /** Sent with POST; without one it is a GET. */
  body?: object;
  timeoutMs?: number;
  signal?: AbortSignal;
}

type Answer = Record<string, unknown>;

async function call(
  operation: string,
  { baseUrl = WEIXIN_API_URL, token, query = {}, body, timeoutMs = REQUEST_MS, signal }: Call,
): Promise<Answer> {
  const url = new URL(`/ilink/bot/${operation}`, baseUrl);
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  const limit = AbortSignal.timeout(timeoutMs);
  const headers = {
    AuthorizationType: 'ilink_bot_token',
    'X-WECHAT-UIN': Buffer.from(String(randomInt(2 ** 32))).toString('base64'),
    'iLink-App-Id': 'bot',
    'iLink-App-ClientVersion': String(major * 65_536 + minor * 256 + patch),
    ...(body && { 'Content-Type': 'application/json' }),
    ...(token && { Authorization: `Bearer ${token}` }),
  };
  try {
    const response = await fetchOutside(url, {
      method: body ? 'POST' : 'GET',
      headers,
      body: body && JSON.stringify(body),
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
      staysOnHost: true,
    });
    return check(readAnswer(await response.text()), response);
  } catch (error) {
    if (signal?.aborted || error instanceof WeixinRefusal) throw error;
    const { code, message } = rootCause(error);
    const why = limit.aborted ? 'ETIMEDOUT' : code || message;
    throw new WeixinSilence(`Weixin network ${operation}: ${why}`, { cause: error });
  }
}

/** The ids of messages have more digits than a number keeps: they stay as they were written. */
function readAnswer(text: string): Answer {
  const keepDigits = (_name: string, value: unknown, context?: { source?: string }) =>
    typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(context?.source ?? '')
      ? context!.source
      : value;
  try {
    const answer = JSON.parse(text || '{}', keepDigits as never);
    return isRecord(answer) ? answer : {};
  } catch {
    return {};
  }
}

/** An answer without a code is one that went well. */
function check(answer: Answer, { ok, status }: Response): Answer {
  const code = Number(answer.ret || answer.errcode || 0);
  if (code !== 0) throw new WeixinRefusal(code, answer.errmsg, status);
  if (!ok) throw new WeixinRefusal(status, answer.errmsg);
  return answer;
}

/** What people have written since the cursor; waits for it. */
export async function getUpdates(
  { token, baseUrl }: WeixinCredentials,
  cursor: string,
  signal: AbortSignal,
): Promise<{ messages: WeixinMessage[]; cursor?: string }> {
  const body = { get_updates_buf: cursor, base_info: BASE_INFO };
  const answer = await call('getupdates', { baseUrl, token, body, signal, timeoutMs: UPDATES_MS });
  const { msgs, get_updates_buf: next } = answer;
  return {
    messages: Array.isArray(msgs) ? (msgs.filter(isRecord) as unknown as WeixinMessage[]) : [],
    ...(typeof next === 'string' && next && { cursor: next }),
  };
}

/** Sends one text; the same client id never arrives twice. */
export async function sendText(
  { token, baseUrl }: WeixinCredentials,
  message: { to: string; text: string; contextToken: string; clientId: string },
): Promise<void> {
  const msg = {
    from_user_id: '',
    to_user_id: message.to,
    client_id: message.clientId,
    message_type: 2,
    message_state: 2,
    context_token: message.contextToken,
    item_list: [{ type: 1, text_item: { text: message.text } }],
  };
  await call('sendmessage', { baseUrl, token, body: { msg, base_info: BASE_INFO } });
}

/** Begins a login; its ticket, and the text that the code to scan holds. */
export async function requestCode(): Promise<{ ticket: string; content: string }> {
  const query = { bot_type: '3' };
  const answer = await call('get_bot_qrcode', { query, body: { local_token_list: [] } });
  return { ticket: String(answer.qrcode ?? ''), content: String(answer.qrcode_img_content ?? '') };
}

/** Asks how far a login is; waits for news of it. Null when there is none. */
export async function askLogin(
  { ticket, baseUrl }: { ticket: string; baseUrl?: string },
  digits: string | undefined,
  signal: AbortSignal,
): Promise<Answer | null> {
  const query = { qrcode: ticket, ...(digits && { verify_code: digits }) };
  try {
    return await call('get_qrcode_status', { baseUrl, query, signal, timeoutMs: STATUS_MS });
  } catch (error) {
    if (error instanceof WeixinSilence && error.message.endsWith('ETIMEDOUT')) return null;
    throw error;
  }
}
