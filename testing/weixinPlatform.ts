import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

export interface WeixinPlatform {
  /** For the backend's environment. */
  env: Record<string, string>;
  /** Who scans the next code, and writes unless another sender is named. */
  owner: string;
  /** What the service says of the code that was asked for last: `confirmed` once it is scanned. */
  login: { status: string; [more: string]: unknown };
  /** The digits that somebody has given, if the login wants some. */
  digits: string | null;
  /** Each further login brings this bot. */
  bot: string;
  /** Somebody writes to the bot. */
  say: (content: string, message?: object) => void;
  /** What the bot has said to somebody, each part once. */
  sent: (to?: string) => string[];
  /** Called before a text is taken; what it answers is the answer, such as a refusal. */
  onSend: (text: string, to: string) => object | undefined | Promise<object | undefined>;
  /** What is answered in place of news. */
  refusal: object | null;
  setOnline: (isOnline: boolean) => Promise<void>;
  /** What was asked that the service doesn't allow. */
  faults: string[];
  [Symbol.asyncDispose]: () => Promise<void>;
}

/** A scripted WeChat service. It refuses what the real one does. */
export async function startWeixinPlatform(): Promise<WeixinPlatform> {
  const waiting: object[] = [];
  const sent: { id: string; to: string; text: string }[] = [];
  let news = Promise.withResolvers<void>();
  /** Whoever has scanned a code keeps their bot when somebody else connects another one. */
  const bots: string[] = [];
  let cursor = 0;
  let tickets = 0;
  let messages = 0;

  /** Each message is handed out once, whatever cursor comes next. */
  async function updates(res: ServerResponse): Promise<object> {
    const isNews = waiting.length > 0 || platform.refusal;
    if (!isNews) await Promise.race([news.promise, once(res, 'close'), pause(35_000)]);
    if (res.destroyed) return {};
    news = Promise.withResolvers();
    if (platform.refusal) return platform.refusal;
    return { msgs: waiting.splice(0), get_updates_buf: `cursor-${++cursor}` };
  }

  async function send({ msg }: any): Promise<object> {
    const [item] = msg.item_list;
    expect('a whole message', msg.from_user_id === '' && msg.message_state === 2 && msg.message_type === 2);
    expect('a token of the conversation', String(msg.context_token).startsWith(`token-${msg.to_user_id}`));
    expect('a short text', item.type === 1 && item.text_item.text.length <= 3000);
    const answer = await platform.onSend(item.text_item.text, msg.to_user_id);
    if (answer) return answer;
    if (!sent.some(({ id }) => id === msg.client_id)) {
      sent.push({ id: msg.client_id, to: msg.to_user_id, text: item.text_item.text });
    }
    return {};
  }

  async function loginState(query: URLSearchParams): Promise<object> {
    platform.digits = query.get('verify_code') ?? platform.digits;
    if (query.get('qrcode') !== `ticket-${tickets}`) return { status: 'expired' };
    for (let waited = 0; platform.login.status === 'wait' && waited < 350; waited++) await pause(100);
    if (platform.login.status !== 'confirmed') return platform.login;
    bots.push(platform.bot);
    const bot = {
      bot_token: `secret-${platform.bot}`,
      ilink_bot_id: platform.bot,
      ilink_user_id: platform.owner,
    };
    return { status: 'confirmed', baseurl: address(), ...bot };
  }

  function expect(what: string, isSo: boolean): void {
    if (!isSo) platform.faults.push(what);
  }

  const server = createServer(async (req, res) => {
    const { pathname, searchParams } = new URL(req.url!, 'http://weixin');
    const body = JSON.parse((await text(req)) || '{}');
    const name = pathname.replace('/ilink/bot/', '');
    const { authorization, authorizationtype, 'x-wechat-uin': uin = '', 'ilink-app-id': app } = req.headers;
    const digits = Buffer.from(String(uin), 'base64').toString();
    expect('headers', authorizationtype === 'ilink_bot_token' && /^\d{1,10}$/.test(digits) && app === 'bot');
    expect('a version', req.headers['ilink-app-clientversion'] === String(2 * 65_536 + 4 * 256 + 9));
    const isOfBot = name === 'getupdates' || name === 'sendmessage';
    const speakers = name === 'sendmessage' ? bots : [platform.bot];
    const isKnown = speakers.some(bot => authorization === `Bearer secret-${bot}`);
    expect(`the token in ${name}`, !isOfBot || isKnown);
    expect('base_info', !isOfBot || body.base_info?.channel_version === '2.4.9/vantrel-0.3.0');
    const answers: Record<string, () => object | Promise<object>> = {
      getupdates: () => updates(res),
      sendmessage: () => send(body),
      get_bot_qrcode: () => ({
        qrcode: `ticket-${++tickets}`,
        qrcode_img_content: `https://weixin.test/${tickets}`,
      }),
      get_qrcode_status: () => loginState(searchParams),
    };
    const answer = await answers[name]!();
    // Ids have more digits than a number keeps.
    res.end(JSON.stringify(answer).replace(/"message_id":"(\d+)"/g, '"message_id":$1'));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const address = () => `http://127.0.0.1:${port}`;

  const platform: WeixinPlatform = {
    env: { VANTREL_WEIXIN_API_URL: address() },
    owner: 'ann@im.wechat',
    login: { status: 'wait' },
    digits: null,
    bot: 'bot-1',
    say(content, message = {}) {
      const from_user_id = (message as { from_user_id?: string }).from_user_id ?? platform.owner;
      messages++;
      waiting.push({
        message_id: `7392815503217${String(messages).padStart(6, '0')}`,
        message_type: 1,
        from_user_id,
        context_token: `token-${from_user_id}-${messages}`,
        item_list: [{ type: 1, text_item: { text: content } }],
        ...message,
      });
      news.resolve();
    },
    sent: (to = platform.owner) => sent.filter(message => message.to === to).map(message => message.text),
    onSend: () => undefined,
    refusal: null,
    async setOnline(isOnline) {
      if (isOnline) {
        server.listen(port, '127.0.0.1');
        await once(server, 'listening');
      } else {
        server.close();
        server.closeAllConnections();
      }
    },
    faults: [],
    async [Symbol.asyncDispose]() {
      server.close();
      server.closeAllConnections();
    },
  };
  return platform;
}

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms).unref());
