/*
 * Plays the Feishu platform as a local HTTP server. `install` writes a script in place of
 * `lark-cli` that starts `larkCli.ts` with the server's address; each request then carries one
 * command, and the response is lines of JSON with `out`, `err` and `code`. The `platform` object
 * is the shared state: tests change its fields, and later commands answer by them. A `consume`
 * command keeps its response open, and `say` writes events to all such streams.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';

const VERSION = '1.0.99';
const BOT = { id: 'ou_bot', name: 'Helper' };

interface Sent {
  chatId: string;
  text: string;
  key: string;
}

export interface FeishuPlatform {
  /** What the user has done in the browser. */
  hasApp: boolean;
  /**
   * `auth logout` sets this back to false; only the test sets it to true.
   */
  hasUser: boolean;
  /**
   * While false, `auth status` reports `verify_failed` and the commands checked after it fail as
   * if there were no network. `--version`, `--help` and the event stream do not look at it.
   */
  isOnline: boolean;
  /** Device codes are good for so many seconds. */
  codeSeconds: number;
  /** How the platform refuses to send; null when it sends. */
  refusal: object | null;
  /** Called before it is told whether the user has agreed to a login. */
  onConsent: () => unknown;
  /** Called before the sender hears that it has been sent. */
  onSend: (message: Sent) => unknown;
  /** What was sent, each key once. */
  sent: Sent[];
  /** The commands so far, with the folder in which they ran. */
  calls: { args: string[]; folder: string }[];
  /** Somebody writes in a chat; in groups by naming the bot first. */
  say: (chatId: string, content: string, event?: object) => void;
  /** Whether somebody hears what is said. */
  isHeard: () => boolean;
  /** Ends the event stream with an error. */
  dropStream: () => void;
  /** Puts the tool into a data directory, as an install does. */
  install: (dataDir: string) => void;
  [Symbol.asyncDispose]: () => Promise<void>;
}

/** A scripted Feishu behind a stand-in for its official tool. */
export async function startFeishuPlatform(): Promise<FeishuPlatform> {
  const streams = new Set<ServerResponse>();
  let messages = 0;
  let codes = 0;

  const say = (res: ServerResponse, line: object) => void res.write(`${JSON.stringify(line)}\n`);
  const json = (value: unknown) => ({ out: `${JSON.stringify(value, null, 2)}\n`, code: 0 });
  const failure = (error: object) => ({ err: `${JSON.stringify({ ok: false, error }, null, 2)}\n`, code: 1 });
  const offline = failure({ type: 'network', message: 'dial tcp: lookup open.feishu.cn: no such host' });

  function listen(res: ServerResponse): void {
    streams.add(res);
    // Forgets a stream once its connection is gone, which is what `isHeard` relies on.
    res.on('close', () => streams.delete(res));
    // As it may be cut on its way.
    say(res, { err: '[event] ready event_key=im.mess' });
    // Completes the line begun above to `ready event_key=im.message.receive_v1`, so a reader has
    // to join the pieces.
    setTimeout(() => say(res, { err: 'age.receive_v1\n' }), 20);
  }

  async function send(args: string[]): Promise<object> {
    // The value is the argument after the flag, so the flag has to be there.
    const flagValue = (flag: string) => args[args.indexOf(flag) + 1]!;
    const message = {
      chatId: flagValue('--chat-id'),
      text: flagValue('--text'),
      key: flagValue('--idempotency-key'),
    };
    // A refused message is neither recorded nor passed to `onSend`.
    if (platform.refusal) return failure(platform.refusal);
    // A repeated key is answered as a success and reaches `onSend` again, but is recorded once.
    if (!platform.sent.some(({ key }) => key === message.key)) platform.sent.push(message);
    await platform.onSend(message);
    return json({ ok: true });
  }

  async function answer(args: string[], config: string): Promise<object> {
    // Drops the flags but keeps their values: `im +messages-send --chat-id c1` becomes `im
    // +messages-send c1`. That is why commands are compared by their beginning.
    const command = args.filter(arg => !arg.startsWith('--')).join(' ');
    if (args.includes('--version')) return { out: `lark-cli ${VERSION}\n`, code: 0 };
    if (args.includes('--help')) return { out: '--chat-id --text --idempotency-key --as\n', code: 0 };
    if (command.startsWith('auth status')) {
      if (!platform.isOnline) return json({ status: 'verify_failed', identities: { bot: {}, user: {} } });
      const bot = { available: platform.hasApp, verified: platform.hasApp, openId: BOT.id };
      const user = { available: platform.hasUser, verified: platform.hasUser, userName: 'Ann' };
      return json({ appId: 'cli_app', identities: { bot, user } });
    }
    if (!platform.isOnline) return offline;
    if (command.startsWith('auth login')) {
      if (args.includes('--no-wait')) {
        const device_code = `device-${++codes}`;
        const verification_url = `https://accounts.feishu.cn/oauth?flow=${codes}`;
        return json({ device_code, verification_url, expires_in: platform.codeSeconds });
      }
      // Awaited before the state is read, so the callback can still grant the login, let the code
      // expire or hold the answer back.
      await platform.onConsent();
      // Only the newest code counts: after two logins with `--no-wait`, `device-1` is expired and
      // `device-2` is good. A negative `codeSeconds` expires every code.
      const isExpired = !args.includes(`device-${codes}`) || platform.codeSeconds < 0;
      if (isExpired) return failure({ code: 20082, message: 'restart the device authorization flow' });
      return platform.hasUser ? json({ ok: true }) : failure({ message: 'authorization_pending' });
    }
    if (command.startsWith('im +messages-send')) return send(args);
    if (command.startsWith('auth logout')) platform.hasUser = false;
    if (command.startsWith('config init')) {
      writeFileSync(join(config, 'config.json'), '{}');
      return { code: 0 };
    }
    return json({});
  }

  const server = createServer(async (req, res) => {
    const { args, config, folder } = JSON.parse(await text(req));
    platform.calls.push({ args, folder });
    // Returns without ending the response, which stays open as the event stream.
    if (args[1] === 'consume' && !args.includes('--help')) return listen(res);
    if (args[1] === 'init') {
      say(res, { out: 'Open https://open.feishu.cn/page/cli?user_code=1 to go on\n' });
      // Holds the command until the test sets `hasApp`; the check of `destroyed` ends the loop
      // when the tool has gone away.
      while (!platform.hasApp && !res.destroyed) await new Promise(resolve => setTimeout(resolve, 20));
    }
    say(res, await answer(args, config));
    res.end();
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const platform: FeishuPlatform = {
    hasApp: false,
    hasUser: false,
    isOnline: true,
    codeSeconds: 600,
    refusal: null,
    onConsent: () => {},
    onSend: () => {},
    sent: [],
    calls: [],
    say(chatId, content, event = {}) {
      const isNamed = content.startsWith(`@${BOT.name} `);
      const message = {
        message_id: `om_${++messages}`,
        chat_id: chatId,
        chat_type: isNamed ? 'group' : 'p2p',
        content,
        mentions: isNamed ? [BOT] : [],
        ...event,
      };
      for (const stream of streams) say(stream, { out: `${JSON.stringify(message)}\n` });
    },
    isHeard: () => streams.size > 0,
    dropStream() {
      // Writes the error with code 1 but leaves the response open; the stream is forgotten when
      // its connection closes.
      for (const stream of streams) say(stream, failure({ message: 'connection lost' }));
    },
    install(dataDir) {
      const cli = join(dataDir, 'connectors', 'feishu', 'cli');
      const binary = join(cli, 'versions', VERSION, 'lark-cli');
      mkdirSync(join(binary, '..'), { recursive: true });
      const program = join(import.meta.dirname, 'larkCli.ts');
      // Puts the address before the tool's own arguments, which `"$@"` hands on unchanged.
      writeFileSync(binary, `#!/bin/sh\nexec "${process.execPath}" "${program}" "${url}" "$@"\n`, {
        mode: 0o755,
      });
      // A choice of version already there is kept, while the script above is written anew with the
      // current address.
      if (!existsSync(join(cli, 'current.json'))) {
        writeFileSync(join(cli, 'current.json'), JSON.stringify({ version: VERSION, binary }));
      }
    },
    async [Symbol.asyncDispose]() {
      // Open event streams would otherwise keep the server from closing.
      server.closeAllConnections();
      server.close();
    },
  };
  return platform;
}
