import type { McpServerEntry } from '../../../server/shared/records/runtime.ts';
import { readHeaders, writeHeaders } from '../headers.ts';

/** An MCP server as the dialog edits it: lists and maps as text. */
export interface McpForm {
  name: string;
  transport: string;
  url: string;
  command: string;
  argsText: string;
  envText: string;
  cwd: string;
  headersText: string;
  enabled: boolean;
  allowedAgents: string[];
}

export type McpProblem =
  'argumentsJoined' | 'headersInvalid' | 'fillName' | 'urlRequired' | 'commandRequired';

export function formOf(entry: Partial<McpServerEntry> = {}): McpForm {
  return {
    name: entry.name ?? '',
    transport: entry.transport || 'sse',
    url: entry.url ?? '',
    command: entry.command ?? '',
    argsText: writeArguments(entry.args),
    envText: writeVariables(entry.env),
    cwd: entry.cwd ?? '',
    headersText: entry.headers ? writeHeaders(entry.headers) : '',
    enabled: entry.enabled !== false,
    allowedAgents: [...(entry.allowedAgents ?? [])],
  };
}

/** What is saved of a form, or what is wrong with it; `stored` is the entry that the form was made from. */
export function finishForm(
  form: McpForm,
  stored: Partial<McpServerEntry> = {},
): { server: Omit<McpServerEntry, 'id'> } | { problem: McpProblem; line?: string } {
  const { argsText, envText, headersText, ...fields } = form;
  const headers = readHeaders(headersText);
  if (!headers) return { problem: 'headersInvalid' };
  if (!form.name.trim()) return { problem: 'fillName' };
  if (form.transport === 'stdio') {
    if (!form.command.trim()) return { problem: 'commandRequired' };
  } else if (!form.url.trim()) return { problem: 'urlRequired' };

  // A value with a line break can't be told from two lines: what wasn't touched stays as it was.
  const env = stored.env && envText === writeVariables(stored.env) ? stored.env : readVariables(envText);
  if (stored.args && argsText === writeArguments(stored.args)) {
    return { server: { ...fields, args: stored.args, env, headers } };
  }
  const args = readArguments(argsText);
  const line = args.find(argument => TWO_ARGUMENTS.test(argument));
  if (line && form.transport === 'stdio') return { problem: 'argumentsJoined', line };
  return { server: { ...fields, args, env, headers } };
}

/** Blanks belong to an argument, as in paths; but what follows an option such as `-y` is an argument of its own. */
const TWO_ARGUMENTS = /^--?[a-z][\w-]*\s+\S/i;

const writeArguments = (args: string[] = []): string => args.join('\n');

function readArguments(text: string): string[] {
  return text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean);
}

function writeVariables(env: Record<string, string> = {}): string {
  return Object.entries(env)
    .map(([name, value]) => `${name}=${value}`)
    .join('\n');
}

function readVariables(text: string): Record<string, string> {
  const variables = text.split('\n').flatMap(line => {
    const [name, ...value] = line.split('=');
    return name?.trim() && value.length > 0 ? [[name.trim(), value.join('=').trim()]] : [];
  });
  return Object.fromEntries(variables);
}
