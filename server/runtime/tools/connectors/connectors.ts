/*
 * Tells the agent how the chat platforms are connected, and runs the official command line tools
 * of two of them. `connector_status` turns each status into a short record with the usage rules
 * added. The command tools share `cliOf`: the current status goes into their description, the
 * arguments go to `runCli`, and stdout and stderr come back as one text. A failed command passes
 * through `fail`, which keeps what was printed before the failure.
 */
import type { ConnectorId, ConnectorStatus } from '../../../shared/records/connectors.ts';
import { ToolFailure } from '../../session/toolRegistry.ts';
import {
  type BuiltinTool,
  isSaidOfCommand,
  parameters,
  TEXT,
  type ToolFamily,
  textOf,
} from '../definition.ts';

/**
 * The keys also serve as the list of ids that `connector_status` offers and accepts, so a
 * connector without an entry here could not be asked for.
 */
const USAGE: Record<ConnectorId, string> = {
  weixin:
    'After the owner scans, direct messages explicitly mentioning @AgentName route to that Agent. Later messages without a mention continue with the current Agent. Empty legacy bindings are not an error.',
  wecom:
    'Vantrel polls the official recent-session and chat-message APIs while enabled. Direct and group messages explicitly mentioning @AgentName route to that Agent; later messages without a mention continue with the current Agent. No default Agent, allowlist, or manual binding is required. wecom_cli remains available for proactive official capabilities.',
  feishu:
    'Messages explicitly mentioning @AgentName route without a default Agent, allowlist, chat binding, or discovered chat. Empty legacy routing fields are normal and do not block explicit mentions.',
};

/**
 * Only connectors with a command line tool are here; the keys are the ids that `cliOf` takes.
 */
const TOOLS = {
  wecom: {
    name: 'WeCom wecom-cli',
    discovery:
      'Discover with ["--help"] and ["<domain>","--help"]. Inspect a domain schema with ["<domain>","--schema"] or documentation with ["<domain>","--doc"]. Example: ["calendar","schedules","list","--help"].',
  },
  feishu: {
    name: 'Feishu/Lark lark-cli',
    discovery:
      'Discover with ["--help"] and ["<domain>","--help"]. Read official Agent guides with ["skills","list"] and ["skills","read","lark-<domain>"]. Inspect parameters with ["schema","<service.resource.method>"]. Example: ["calendar","+agenda"].',
  },
};

/** How people on chat platforms reach the agents, and what else the platforms offer. */
export const connectorTools: ToolFamily = ({ connectors, agentId }) => {
  // The status is read when the tools are made, not when one is called. A login that happens in
  // between shows in the description only once the tools are made anew.
  const cliOf = (id: keyof typeof TOOLS): BuiltinTool => ({
    description: describeCli(id, connectors.status(id)),
    ignores: isSaidOfCommand,
    parameters: parameters({
      args: {
        type: 'array',
        items: TEXT,
        description: 'Official CLI arguments. Use ["--help"] when you need to discover commands.',
      },
    }),
    async execute({ args }) {
      // The schema alone doesn't keep a model from sending one string: "--help" without the
      // brackets is refused here and not split into words. An empty array passes.
      if (!Array.isArray(args) || !args.every(arg => typeof arg === 'string')) {
        throw new ToolFailure('Command failed: args must be an array of strings, for example ["--help"].');
      }
      // `fail` never returns, so the line below has both outputs.
      const { stdout, stderr } = await connectors.runCli(id, args, agentId).catch(fail);
      // Blank output is dropped, and otherwise only the end is trimmed, which keeps the
      // indentation of a first line. From "a\n" and "w\n" comes "a\n[stderr]\nw".
      const said = [stdout.trim() && stdout.trimEnd(), section('stderr', stderr)].filter(Boolean).join('\n');
      // An empty answer would leave the model unsure whether the command ran.
      return said || 'Command completed successfully with no output.';
    },
  });
  return {
    connector_status: {
      description:
        'Read Vantrel connector runtime, authorization, login, queue state, and current usage rules. Use this instead of inferring connector health from raw API routing fields. Empty legacy allowlists or bindings are not necessarily errors. Read-only; does not change connector configuration.',
      parameters: parameters(
        {},
        {
          id: {
            ...TEXT,
            enum: Object.keys(USAGE),
            description: 'Optional connector ID. Omit to inspect all built-in connectors.',
          },
        },
      ),
      async execute({ id }) {
        // `hasOwn` looks at the own keys only, so "toString" is refused like any other unknown id.
        if (id && !Object.hasOwn(USAGE, textOf(id))) {
          throw new ToolFailure(`Error: there is no connector "${id}": ${Object.keys(USAGE).join(', ')}.`);
        }
        // An empty id counts as left out and lists all connectors.
        const statuses = id ? [connectors.status(textOf(id))] : connectors.list();
        return JSON.stringify({ connectors: statuses.map(describe) }, null, 2);
      },
    },
    wecom_cli: cliOf('wecom'),
    feishu_cli: cliOf('feishu'),
  };
};

// One enabled connector is enough for the whole family, even if it has no command line tool.
connectorTools.isOfUse = ({ connectors }) => connectors.list().some(({ enabled }) => enabled);

/**
 * Names the fields one by one, so that others of the status, such as `cliVersions`, stay out of
 * the answer. Those that are undefined vanish when it is written as JSON.
 */
function describe(status: ConnectorStatus): object {
  const { id, enabled, authStatus, botStatus, userStatus, loginStatus, lastError, queueCounts } = status;
  return {
    id,
    enabled,
    status: status.status,
    authStatus,
    botStatus,
    userStatus,
    loginStatus,
    lastError,
    queueCounts,
    usage: USAGE[id],
  };
}

function describeCli(id: keyof typeof TOOLS, status: ConnectorStatus): string {
  const { cliVersions, authStatus, botStatus = 'unknown', userStatus = 'unknown' } = status;
  // Only feishu is described with two identities, and only once its tool is installed: without a
  // version the text asks for the installation instead.
  const identities = id === 'feishu' ? ` Bot: ${botStatus}; user: ${userStatus}.` : '';
  const availability = cliVersions?.current
    ? `Installed CLI version: ${cliVersions.current}. Authorization status: ${authStatus}.${identities}`
    : 'The official CLI is not installed yet; ask the user to install it in Settings → Connectors.';
  const { name, discovery } = TOOLS[id];
  return `Run the official ${name} with its normal commands and flags. ${availability} Pass an argument array, not a shell command string; every flag and value is a separate array item. ${discovery} All official read/write commands, --dry-run, and native confirmation flags remain available. Remote commands require the corresponding official authorization and scopes. stdout and stderr are returned; a command acceptance is not proof of downstream delivery.`;
}

/** Tells the model all that the command has printed. */
function fail(error: Error & { stdout?: string; stderr?: string }): never {
  // An error that didn't come from the command has no output; the empty defaults then leave just
  // the first line.
  const { message, stdout = '', stderr = '' } = error;
  const parts = [`Command failed: ${message}`, section('stdout', stdout), section('stderr', stderr)];
  throw new ToolFailure(parts.filter(Boolean).join('\n'));
}

/**
 * Gives an empty string for blank output, which the callers filter out together with its heading.
 */
const section = (name: string, output: string) => output.trim() && `[${name}]\n${output.trimEnd()}`;
