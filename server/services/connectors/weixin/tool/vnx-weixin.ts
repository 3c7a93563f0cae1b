// The command-line tool of the WeChat connector. It works on the folder that `VNX_WEIXIN_HOME` names, by default that of
// the workbench, which takes the folder over when it starts the connector itself.
import { join } from 'node:path';
import { DATA_DIR, WEIXIN_HOME } from '../../../../config.ts';
import { setLocale } from '../../../../i18n/index.ts';
import { WeixinConnector } from '../connector.ts';
import { contactOf } from '../delivery.ts';
import { daemonOf } from '../otherWriter.ts';
import { sendReply } from '../replies.ts';
import { agentsCommand, allowCommand } from './agentCommands.ts';
import { logFile, readLog, runDaemon, startDaemon, stopDaemon } from './daemon.ts';
import { connectionOf, loginCommand, loginStatus, waitCommand } from './loginCommands.ts';
import { Arguments, type Outcome, print, printFailure } from './output.ts';
import {
  deadLetterSummary,
  pendingCommand,
  pendingSummary,
  policyOf,
  recoverCommand,
} from './queueCommands.ts';
import { VantrelClient } from './vantrelClient.ts';

const HELP = `vnx-weixin 0.3.0 — Vantrel 微信文字连接器

连接：doctor | login [--no-wait] | login-status [--code N] | status
Agent：agents sync | agents list | agents bind --agent ID --alias 别名 | agents unbind ID
后台：start | stop | daemon run [--once]
回复：send --to 微信用户ID --text 文字
权限：allow list | allow add 微信用户ID
队列：pending | pending retry --key ID | pending discard --key ID --yes | pending policy [--max-attempts N --max-age-hours H]
诊断：logs

所有命令支持 --json。凭证不会出现在输出中。`;

/**
 * An empty setting counts as none, because `||` passes over it.
 */
const folder = WEIXIN_HOME || join(DATA_DIR, 'connectors', 'weixin');
/**
 * Client and connector need each other. The arrow function touches `connector` only when a request
 * is made, by which time the next line has run; calling the client in between would throw. The
 * written type keeps TypeScript from inferring the two in a circle.
 */
const client: VantrelClient = new VantrelClient(() => connector.settings.current);
const connector = new WeixinConnector(folder, { bridge: client, onChange: () => {}, onLogin: () => {} });

type Command = (args: Arguments) => Outcome | Promise<Outcome>;

/**
 * Each command gets the words after its own name and returns data for programs, with a text for
 * people where it has one. Failures are thrown and printed in one place at the end.
 */
const COMMANDS: Record<string, Command> = {
  help: () => ({ data: HELP }),
  doctor,
  login: args => loginCommand(connector, args),
  'login-status': args => loginStatus(connector, args),
  'login-wait': args => waitCommand(connector, args),
  agents: args => agentsCommand(connector, client, args),
  allow: args => allowCommand(connector, args),
  start: () => startDaemon(folder, connector, client),
  stop: () => stopDaemon(folder),
  // This is the command that does the daemon's work in its own process, while `start` and `stop`
  // manage it from outside. Its call lasts as long as `runDaemon` does and has nothing to print
  // afterwards.
  daemon: async args => {
    if (args.words[0] !== 'run') throw new Error('用法：daemon run [--once]');
    await runDaemon(folder, connector, args.has('--once'));
    return { data: undefined };
  },
  status,
  pending: args => pendingCommand(folder, connector, args),
  recover: args => recoverCommand(folder, connector, args),
  logs: () => ({ data: readLog(folder) }),
  send,
};

async function doctor(): Promise<Outcome> {
  // An unreachable backend ends the check as a failure. A missing login or daemon is merely
  // reported, since the tool can put both right.
  await client.health().catch(error => {
    throw new Error(`Vantrel 不可达：${client.url}；${error.message}`);
  });
  const weixin = connectionOf(connector);
  const pid = daemonOf(folder);
  // Without a daemon the empty value itself is passed on, so programs see `null` and not an object
  // without a PID.
  const daemon = pid && { pid };
  const text = [
    `Node.js ${process.version}`,
    `Vantrel OK: ${client.url}`,
    `微信：${weixin.connected ? '已连接' : '未连接'}`,
    `Daemon：${pid ? `运行中 PID ${pid}` : '未运行'}`,
  ].join('\n');
  const { version: node } = process;
  return { data: { node, vantrelUrl: client.url, vantrelReachable: true, weixin, daemon }, text };
}

function status(): Outcome {
  const { settings, state } = connector;
  // Takes the key out before the rest of the settings is printed. A further secret among the
  // settings would have to be named here too.
  const { apiKey: _secret, ...config } = settings.current;
  const { processed, pending, bindings, lastError } = state.current;
  const pid = daemonOf(folder);
  return {
    data: {
      weixin: connectionOf(connector),
      daemon: pid && { pid },
      config,
      processed: processed.length,
      pending: Object.keys(pending).length,
      pendingDetails: pendingSummary(state.current),
      deadLetters: deadLetterSummary(state.current),
      retryPolicy: policyOf(settings.current),
      bindings,
      lastError,
      log: logFile(folder),
    },
  };
}

async function send(args: Arguments): Promise<Outcome> {
  const [to, text] = [args.option('--to'), args.option('--text')];
  if (!to || !text) throw new Error('send 需要 --to 微信用户ID --text 文字；只允许回复已有会话');
  const credentials = connector.login.credentials();
  if (!credentials) throw new Error('未连接微信');
  // Contexts are filed under the login together with the person, so the lookup needs the
  // credentials and can't come before the check above.
  const contextToken = connector.state.current.contexts[contactOf(credentials, { from_user_id: to })];
  if (!contextToken) throw new Error('该用户还没有入站会话/context_token，不能主动发起');
  const results: { clientId: string }[] = [];
  // A long text may go out in several messages. Each accepted one reports its ID through `onSent`,
  // and the count below is taken from these. The time in the prefix tells one call from the next.
  await sendReply(credentials, {
    to,
    text,
    prefix: `vnx-${Date.now()}`,
    sent: [],
    contextToken: () => contextToken,
    onSent: clientId => results.push({ clientId }),
  });
  const said = `微信服务已接受 ${results.length} 条消息（不等于对方已读）`;
  return { data: { accepted: true, results }, text: said };
}

/**
 * Removed wherever it stands, so that `--json status` still finds `status` as the command and no
 * option takes the flag for its value.
 */
const words = process.argv.slice(2).filter(word => word !== '--json');
const isJson = process.argv.includes('--json');
/**
 * `--help` wins over any command beside it, and no words at all mean help too.
 */
const [name = 'help', ...rest] = words.includes('--help') ? ['help'] : words;
// Has to come before the command runs, because texts such as the apology to a sender are
// translated when they are needed.
setLocale('zh-CN');
try {
  // Asks for own properties, so that a word like `toString` is an unknown command and not a method
  // every object inherits.
  const command = Object.hasOwn(COMMANDS, name) && COMMANDS[name];
  if (!command) throw new Error(`未知命令：${name}；使用 --help`);
  print(await command(new Arguments(rest)), isJson);
  // Ends the process even when a timer or connection is still open. The failing branch exits with
  // 1, which scripts can test for.
  process.exit(0);
} catch (error) {
  printFailure(error as Error, isJson);
  process.exit(1);
}
