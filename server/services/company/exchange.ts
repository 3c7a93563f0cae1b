import type { Stop } from '../../lifecycle/parts.ts';
import { releaseInflight } from '../../models/officialUsage.ts';
import { atMost } from '../../shared/atMost.ts';
import { isRecord } from '../../shared/isRecord.ts';
import { Lines } from '../../shared/lines.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { askJson } from '../../shared/outside/index.ts';
import type { AppConfig } from '../../shared/records/config.ts';
import type { OfficialChannelStatus } from '../../shared/records/officialChannel.ts';
import { Refusal } from '../../shared/refusal.ts';
import { loadCompanyServerConfig } from '../../storage/settings/index.ts';
import { officialChannel } from '../llm/index.ts';
import { updateBrand } from './brandSync.ts';
import { type CompanyCredentials, getRequestAuth } from './companyServer.ts';

/** One silent server would hold up all later exchanges. */
const TIME_LIMIT_MS = 15_000;
const PERIOD_MS = 10 * 60_000;
/** Whoever closes the workbench after the last chat before a holiday finds the models as they were. */
const AFTER_USE_MS = 60_000;
/** The company's models can't be used in between. */
const AFTER_NEW_KEY_MS = 3000;
const END_TIME_LIMIT_MS = 3000;

type CompanySettings = AppConfig['companyServer'] | null;

const lines = new Lines();

let afterNewKey: NodeJS.Timeout | undefined;

/** Everything between the workbench and its company server goes one after another, in the order it was asked for. */
export const inTurn = <Result>(work: () => Promise<Result>) => lines.run('company', () => work());

/** Exchanges news with the company server: now, from time to time, after the use of its models, and at the end. */
export function startExchange(): Stop {
  let afterUse: NodeJS.Timeout | undefined;
  const period = setInterval(syncInBackground, PERIOD_MS);
  const stopListening = officialChannel.onReportable(() => {
    clearTimeout(afterUse);
    afterUse = setTimeout(syncInBackground, AFTER_USE_MS);
  });
  syncInBackground();
  return async () => {
    clearInterval(period);
    clearTimeout(afterUse);
    clearTimeout(afterNewKey);
    stopListening();
    if (getRequestAuth(loadCompanyServerConfig()) && officialChannel.hasPendingBatch()) {
      await atMost(END_TIME_LIMIT_MS, inTurn(sync));
    }
  };
}

export function syncInBackground(): void {
  inTurn(sync).catch(error => console.warn('[Company] The exchange failed:', messageOf(error)));
}

/** One exchange that the user asks for. That it failed shows in the status. */
export async function syncToken(settings: CompanySettings): Promise<OfficialChannelStatus> {
  expectCredentials(settings);
  await inTurn(() => sync(settings));
  return officialChannel.getStatus();
}

/** Puts an official key into use that the user has entered. */
export function bindTokenKey(settings: CompanySettings, key: string): Promise<OfficialChannelStatus> {
  expectCredentials(settings);
  return inTurn(() =>
    officialChannel.bindKey(key, async payload => {
      const credentials = getRequestAuth(settings);
      const answer = credentials && (await post(credentials, payload));
      if (answer?.status === 200 && answer.body?.token) return answer.body.token;
      throw new Refusal(400, String(answer?.body?.message || '官方 Key 绑定失败'), {
        code: 'token_bind_failed',
      });
    }),
  );
}

function expectCredentials(settings: CompanySettings): void {
  if (getRequestAuth(settings)) return;
  throw new Refusal(400, '请先设置企业服务器', { code: 'company_server_not_configured' });
}

/** Exchanges until nothing is left to report, or nothing gets settled any more. */
export async function sync(settings: CompanySettings = loadCompanyServerConfig()): Promise<void> {
  let credentials = getRequestAuth(settings);
  while (credentials && (await exchange(credentials))) credentials = getRequestAuth(settings);
}

/** Answers whether it is worth going on at once. */
async function exchange(credentials: CompanyCredentials): Promise<boolean> {
  try {
    const { status, body } = await post(credentials, officialChannel.createHeartbeatPayload());
    if (status !== 200) fail(`http_${status}`);
    // Such as the page on which a hotel asks its guests to log in.
    else if (!body) fail('invalid_answer');
    // A company without official models: the reports wait until it has some.
    else if (!body.token) releaseInflight();
    else {
      const applied = officialChannel.applyHeartbeat(body.token);
      if (!applied.ok) return false;
      if (applied.hasNewKey) afterNewKey = setTimeout(syncInBackground, AFTER_NEW_KEY_MS).unref();
      return applied.settled > 0 && officialChannel.hasPendingBatch();
    }
  } catch (error) {
    // The words of an error may quote what was sent.
    const code = codeOf(error);
    console.warn('[Company] The exchange with the company server failed:', code);
    fail(code);
  }
  return false;
}

function fail(reason: string): void {
  releaseInflight();
  officialChannel.markUnavailable(reason);
}

function codeOf(error: unknown): string {
  const { code, name, cause } = error as { code?: unknown; name?: string; cause?: { code?: unknown } };
  const codes = [code, cause?.code].filter(found => typeof found === 'string');
  return codes[0] ?? name ?? 'heartbeat_failed';
}

async function post({ serverUrl, instanceId, headers, body }: CompanyCredentials, token: object) {
  const { status, body: answer } = await askJson(`${serverUrl}/api/heartbeat`, {
    headers,
    json: { ...body, instance_id: instanceId, token },
    // The body would carry the device token to wherever a redirect leads.
    redirect: 'manual',
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  });
  if (!isRecord(answer)) return { status, body: null };
  if (status === 200) updateBrand(answer, serverUrl);
  return { status, body: answer };
}
