import type { IncomingMessage, ServerResponse } from 'node:http';
import { type CompanyServer, MEMBER } from './companyServer.ts';

export const OFFICIAL_KEY = 'sk-official-abc123';
const HINT = 'abc123';

interface Report {
  report_id: string;
  key_hint: string;
  model: string;
  window_hour: string;
  tokens_in: number;
  tokens_out: number;
}

interface Payload {
  protocol_version: number;
  installed_key_hints: string[];
  usage: Report[];
  key_acks: { key_id: string; key_hint: string }[];
}

export interface ScriptedChannel {
  /** What members hear of the channel; tests change it. */
  state: { models: Model[]; keys: Key[]; [member: string]: unknown };
  /** Further members of each answer, beside the channel's: the brand, for example. */
  beside: Record<string, unknown>;
  /** What each exchange has sent so far. */
  payloads: Payload[];
  /** The accepted usage; a report that comes again counts once. */
  reports: Map<string, Report>;
  /** Answers an exchange in the place of the channel; the books may be kept all the same. */
  script: ((payload: Payload, res: ServerResponse, keepBooks: () => object[]) => unknown) | null;
}

type Model = {
  model: string;
  endpoint_id: string;
  display_name: string;
  input_price: number;
  output_price: number;
};
type Key = {
  key_hint: string;
  balance_available: number;
  daily_limit: number;
  daily_used: number;
  [more: string]: unknown;
};

/** Lets a company offer one model for 2 and 10 points, and one key with 1000 points. */
export function offerChannel(company: CompanyServer): ScriptedChannel {
  const channel: ScriptedChannel = {
    state: {
      enabled: true,
      billing_status: 'active',
      models: [
        { model: 'fine', endpoint_id: 'ep-1', display_name: 'Fine', input_price: 2, output_price: 10 },
      ],
      keys: [{ key_hint: HINT, balance_available: 1000, daily_limit: 0, daily_used: 0 }],
    },
    beside: {},
    payloads: [],
    reports: new Map(),
    script: null,
  };
  company.routes['/api/heartbeat'] = async (req, res, body) => {
    const sent = JSON.parse(body.toString());
    const fault = findFault(req, sent);
    if (fault) return void res.writeHead(400).end(JSON.stringify({ message: fault }));
    const payload: Payload = sent.token;
    channel.payloads.push(payload);
    const keepBooks = () => payload.usage.map(report => enter(channel, report));
    if (channel.script) return channel.script(payload, res, keepBooks);
    answerExchange(channel, res, { report: { results: keepBooks() } });
  };
  return channel;
}

/** Answers an exchange as the company does, with these members instead of its own. */
export function answerExchange(channel: ScriptedChannel, res: ServerResponse, members: object): void {
  const last_sync_at = new Date().toISOString();
  const token = { protocol_version: 2, success: true, ...channel.state, last_sync_at, ...members };
  res.setHeader('Content-Type', 'application/json').end(JSON.stringify({ ...channel.beside, token }));
}

function enter({ reports, state }: ScriptedChannel, report: Report): object {
  const { report_id } = report;
  if (reports.has(report_id)) return { report_id, status: 'duplicate' };
  reports.set(report_id, report);
  const price = state.models.find(({ model }) => model === report.model);
  const key = state.keys.find(({ key_hint }) => key_hint === report.key_hint);
  if (!price || !key) return { report_id, status: 'unknown', reason: 'no such key or model' };
  const points = Math.ceil(
    (report.tokens_in * price.input_price + report.tokens_out * price.output_price) / 1000,
  );
  key.balance_available -= points;
  key.daily_used += points;
  return { report_id, status: 'accepted' };
}

/** Why the company refuses what it was sent. It takes figures, and never a key or a word of a chat. */
function findFault({ method }: IncomingMessage, sent: Record<string, unknown>): string | null {
  const { token, instance_id, device_token, member_id, ...others } = sent;
  if (method !== 'POST' || Object.keys(others).length > 0) return `unknown: ${Object.keys(others)}`;
  if (device_token !== MEMBER.device_token || member_id !== MEMBER.member_id) return 'another member';
  if (!/^inst-\d+-[0-9a-z]{6}$/.test(String(instance_id))) return 'no installation';
  const { protocol_version, installed_key_hints, usage, key_acks, ...more } = token as unknown as Payload;
  if (protocol_version !== 2 || Object.keys(more).length > 0) return 'another protocol';
  if (usage.length > 500 || key_acks.length > 500) return 'too much at once';
  if (!installed_key_hints.every(isHint)) return 'a key in the place of its hint';
  if (!usage.every(isReport)) return `no report: ${JSON.stringify(usage)}`;
  return key_acks.every(ack => Object.keys(ack).join() === 'key_id,key_hint') ? null : 'no receipt';
}

const isHint = (hint: string) => hint.length === 6;

function isReport(report: Report): boolean {
  return (
    Object.keys(report).join() === 'report_id,key_hint,model,window_hour,tokens_in,tokens_out' &&
    isHint(report.key_hint) &&
    /^\d{4}-\d\d-\d\dT\d\d$/.test(report.window_hour) &&
    [report.tokens_in, report.tokens_out].every(tokens => Number.isInteger(tokens) && tokens >= 0)
  );
}
