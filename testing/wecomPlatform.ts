import { execFile, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer as createProxy } from 'node:http';
import { createServer, type Server } from 'node:https';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

const PACKAGE_NAME = `@wecom/cli-${process.platform}-${process.arch}`;
/** The platform's official tool, as its package brings it. */
export const WECOM_PACKAGE = dirname(fileURLToPath(import.meta.resolve(`${PACKAGE_NAME}/package.json`)));
export const WECOM_VERSION: string = JSON.parse(
  readFileSync(join(WECOM_PACKAGE, 'package.json'), 'utf8'),
).version;

const HOSTS = ['qyapi.weixin.qq.com', 'work.weixin.qq.com'];
const CHINA_MS = 8 * 60 * 60_000;
const clock = (ms: number) => new Date(ms + CHINA_MS).toISOString().slice(0, 19).replace('T', ' ');

interface Message {
  send_time: string;
  userid: string;
  msg_type: string;
  text: { content: string };
}

export interface WecomPlatform {
  /** With these variables the official tool takes this for the platform, and the connector looks at it often. */
  env: Record<string, string>;
  /** Whether somebody has scanned the code of the login. */
  isScanned: boolean;
  /** Until the next login, the platform refuses everything. */
  isLoggedOut: boolean;
  /** Whether one person alone writes to the bot there. */
  isPrivate: (chatId: string) => boolean;
  /** How the platform refuses to send; null when it sends. */
  refusal: { errcode: number; errmsg: string } | null;
  /** Called with each text before it is sent. */
  onSend: (chatId: string, content: string) => unknown;
  /** What the bot has said in each chat. */
  sent: (chatId: string) => string[];
  /** Somebody writes in a chat. */
  say: (chatId: string, content: string, userid?: string) => void;
  /** Ends all chats: each is one more that the connector reads. */
  clear: () => void;
  /** Paths of the commands so far. */
  calls: string[];
  /** How far the platform's clock is ahead of this computer's. */
  clockMs: number;
  /** The chat that the bot may not read. */
  closed: string | null;
  /** How the history gives back what the bot has said. */
  repeat: (content: string) => string;
  /** Cuts or restores the connection. */
  setOnline: (isOnline: boolean) => void;
  /** Puts the official tool into a data directory, as an install does. */
  install: (dataDir: string) => { home: string; binary: string };
  /** The same, and logs it in. */
  connect: (dataDir: string) => Promise<void>;
  [Symbol.asyncDispose]: () => Promise<void>;
}

/** A scripted WeCom for the real official tool: an HTTPS proxy that answers in the platform's place. */
export async function startWecomPlatform(): Promise<WecomPlatform> {
  const folder = mkdtempSync(join(tmpdir(), 'wecom-platform-'));
  const chats = new Map<string, Message[]>();
  const add = (chatId: string, userid: string, content: string) => {
    const message = {
      send_time: clock(Date.now() + platform.clockMs),
      userid,
      msg_type: 'text',
      text: { content },
    };
    chats.set(chatId, [...(chats.get(chatId) ?? []), message]);
  };
  let isOnline = true;

  const commands: Record<string, (payload: any) => unknown> = {
    '/message/aibot/sessions/list': () => ({
      sessions: [...chats].map(([chat_id, messages]) => ({
        chat_id,
        chat_name: `Chat ${chat_id}`,
        chat_type: platform.isPrivate(chat_id) ? 'single' : 'group',
        last_msg_time: messages.at(-1)!.send_time,
      })),
    }),
    '/chat/messages/list': async ({ chat_id, begin_time, end_time }) => {
      if (chat_id === platform.closed) throw { errcode: 60011, errmsg: 'no privilege to access' };
      const isWanted = ({ send_time }: Message) => send_time >= begin_time && send_time <= end_time;
      return { messages: (chats.get(chat_id) ?? []).filter(isWanted), has_more: false };
    },
    '/message/aibot/send': async ({ chat_id, markdown: { content } }) => {
      await platform.onSend(chat_id, content);
      if (platform.refusal) throw platform.refusal;
      // What the bot says stands in the history as what people say.
      add(chat_id, 'bot', platform.repeat(content));
      return {};
    },
  };

  async function answer(path: string, payload: any): Promise<object> {
    if (path === '/ai/qc/generate') {
      return { data: { scode: 'code', auth_url: `https://${HOSTS[1]}/ai/qc/gen` } };
    }
    if (path === '/ai/qc/query_result') {
      const bot = { status: 'success', bot_info: { botid: 'bot', secret: 'secret' } };
      return { data: platform.isScanned ? bot : { status: 'wait' } };
    }
    if (path.endsWith('/get_cli_config')) {
      platform.isLoggedOut = false;
      return { errcode: 0, errmsg: 'ok', token: 'token' };
    }
    if (platform.isLoggedOut) throw { errcode: 42001, errmsg: 'access_token expired' };
    if (path === '/cli/service/discovery') return packed(describeCommands(payload.service));
    const command = path.replace('/cli', '');
    platform.calls.push(command);
    return packed(await commands[command]!(payload));
  }

  const { key, cert, file } = certificate(folder);
  const server = createServer({ key, cert }, async (req, res) => {
    const { payload = '{}' } = JSON.parse((await text(req)) || '{}');
    const { pathname } = new URL(req.url!, 'https://platform');
    const said = await answer(pathname, JSON.parse(payload)).catch(refusal => refusal);
    res.setHeader('content-type', 'application/json').end(JSON.stringify(said));
  });
  const port = await listen(server);
  const proxy = createProxy().on('connect', (_req, socket) => {
    if (!isOnline) return void socket.destroy();
    const tunnel = connect(port, '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      tunnel.pipe(socket).pipe(tunnel);
    });
    tunnel.on('error', () => socket.destroy());
    socket.on('error', () => tunnel.destroy());
  });
  const env = {
    HTTPS_PROXY: `http://127.0.0.1:${await listen(proxy)}`,
    SSL_CERT_FILE: file,
    VANTREL_WECOM_PAUSE_MS: '100',
  };

  const platform: WecomPlatform = {
    env,
    isScanned: false,
    isLoggedOut: false,
    isPrivate: () => false,
    refusal: null,
    onSend: () => {},
    sent: chatId =>
      (chats.get(chatId) ?? []).flatMap(({ userid, text }) => (userid === 'bot' ? text.content : [])),
    say: (chatId, content, userid = 'ann') => add(chatId, userid, content),
    clear: () => chats.clear(),
    calls: [],
    clockMs: 0,
    closed: null,
    repeat: content => content,
    setOnline: online => {
      isOnline = online;
    },
    install(dataDir) {
      const home = join(dataDir, 'connectors', 'wecom');
      const binary = join(home, 'cli', 'versions', WECOM_VERSION, 'wecom-cli');
      mkdirSync(dirname(binary), { recursive: true });
      if (!existsSync(binary)) copyFileSync(join(WECOM_PACKAGE, 'bin', 'wecom-cli'), binary);
      writeFileSync(join(home, 'cli', 'current.json'), JSON.stringify({ version: WECOM_VERSION, binary }));
      return { home, binary };
    },
    async connect(dataDir) {
      const { home, binary } = platform.install(dataDir);
      platform.isScanned = true;
      const code = join(home, 'code.png');
      // The tool refuses to write over one.
      rmSync(code, { force: true });
      const login = ['auth', 'init', '--noninteractive', '--no-browser', '--output-qrcode', code];
      const config = { WECOM_CLI_CONFIG_DIR: join(home, 'config'), HOME: home };
      await promisify(execFile)(binary, login, { cwd: home, env: { ...process.env, ...env, ...config } });
    },
    async [Symbol.asyncDispose]() {
      for (const running of [server, proxy]) {
        running.closeAllConnections();
        running.close();
      }
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return platform;
}

async function listen(server: Server | ReturnType<typeof createProxy>): Promise<number> {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

const packed = (value: unknown) => ({
  errcode: 0,
  errmsg: 'ok',
  results_json: JSON.stringify({ result: JSON.stringify(value) }),
});

/** The tool asks for its commands before it runs one; what it finds here is also what `--help` shows. */
function describeCommands(service?: string): object {
  const texts = (...names: string[]) => ({
    type: 'object',
    properties: Object.fromEntries(names.map(name => [name, { type: 'string' }])),
  });
  const method = (path: string, request: string) => ({
    id: path.slice(1).replaceAll('/', '.'),
    description: path,
    http_method: 'POST',
    path,
    request: { $ref: request },
  });
  const send = texts('chat_id', 'msg_type').properties;
  const services: Record<string, object> = {
    message: {
      schemas: {
        Empty: texts(),
        Send: { type: 'object', properties: { ...send, markdown: texts('content') } },
      },
      resources: {
        aibot: {
          methods: { send: method('/message/aibot/send', 'Send') },
          resources: { sessions: { methods: { list: method('/message/aibot/sessions/list', 'Empty') } } },
        },
      },
    },
    chat: {
      schemas: { Page: texts('begin_time', 'end_time', 'chat_id', 'cursor') },
      resources: { messages: { methods: { list: method('/chat/messages/list', 'Page') } } },
    },
  };
  return service
    ? services[service]!
    : { items: Object.keys(services).map(name => ({ name, description: name })) };
}

/** One certificate, its own issuer, for the platform's two hosts. */
function certificate(folder: string): { key: Buffer; cert: Buffer; file: string } {
  const [keyFile, file] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  const names = HOSTS.map(host => `DNS:${host}`).join();
  const options = [
    ...['-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '30'],
    ...['-subj', `/CN=${HOSTS[0]}`, '-addext', `subjectAltName=${names}`],
    ...['-addext', 'basicConstraints=critical,CA:FALSE', '-keyout', keyFile, '-out', file],
  ];
  execFileSync('openssl', ['req', ...options], { stdio: 'ignore' });
  return { key: readFileSync(keyFile), cert: readFileSync(file), file };
}
