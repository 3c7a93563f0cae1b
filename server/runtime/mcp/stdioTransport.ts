import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { programEnvironment } from '../../config.ts';
import { t } from '../../i18n/index.ts';
import { type Program, startProgram } from '../../shared/programs/program.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { EXCERPT, safeWords } from './faults.ts';
import { answeredCall, readLines } from './messageLines.ts';
import { expandHome, readArguments, SERVERS_DIR } from './programFiles.ts';

/** Characters that are told of an error among a server's own words. */
const LONGEST_ERROR = 1000;

export interface StdioTransport extends Transport {
  /** Why the program has ended, in its own words where it had any; empty if it never ran. */
  describeEnd: () => Promise<string>;
}

/**
 * Speaks to a server over the standard streams of its own process. Servers are often started by a launcher such
 * as `npx`, which leaves them behind when it alone is ended: so all that it has started goes with it.
 */
export function openStdio(server: McpServerEntry): StdioTransport {
  let program: Program | null = null;
  let hasAnswered = false;
  // Before they are cut: of half a key nobody would know that it is one.
  const lastWords = async (from: Program) => safeWords(await from.lastWords(), server);

  const transport: StdioTransport = {
    async start() {
      program = startServer(server);
      const { process: child, closed } = program;
      child.on('error', error => transport.onerror?.(error));
      child.stdout!.on('data', readLines(read, tellTooLarge));
      void closed.then(async () => {
        const words = await lastWords(program!);
        if (words) console.log(`[MCP] '${server.name}' stderr: ${words.slice(-500)}`);
        transport.onclose?.();
      });
      await once(child, 'spawn');
    },
    async send(message) {
      const { stdin } = program!.process;
      if (!stdin!.write(serializeMessage(message))) await once(stdin!, 'drain');
    },
    async close() {
      await program?.stop();
    },
    async describeEnd() {
      if (!program) return '';
      const { code, signal } = await program.ended;
      const words = await lastWords(program);
      // Once it works, a server prints what has nothing to do with its end.
      const said = errorIn(words) || (!hasAnswered && words.slice(-EXCERPT));
      return said || t('mcp.ended', { code: code ?? signal });
    },
  };

  /** Servers also print other lines; they are passed over. */
  function read(line: string): void {
    try {
      const message = JSON.parse(line) as JSONRPCMessage;
      if (!message.jsonrpc) return;
      hasAnswered = true;
      transport.onmessage?.(message);
    } catch {
      // Not a message.
    }
  }

  /** Without an answer, the call would wait for its time-out. */
  function tellTooLarge(excerpt: string): void {
    const id = answeredCall(excerpt);
    if (id === null) return;
    const error = { code: -32603, message: 'The answer is too large to be read' };
    transport.onmessage?.({ jsonrpc: '2.0', id, error });
  }

  return transport;
}

/** What is wrong in words that hold a stack trace, to its end; empty if there is no error in them. */
function errorIn(words: string): string {
  const lines = words.split('\n');
  const start = lines.findLastIndex(
    line => /^\s*[\w.]*(Error|Exception)\b/.test(line) && line.includes(': '),
  );
  if (start < 0) return '';
  const rest = lines.slice(start);
  const end = rest.findIndex(line => /^(\s+at |Node\.js v\d)/.test(line));
  const error = rest.slice(0, end < 0 ? undefined : end);
  return error.join('\n').trim().slice(0, LONGEST_ERROR);
}

function startServer(server: McpServerEntry): Program {
  const { command = '', args, env } = server;
  return startProgram(command, readArguments(args), {
    cwd: workingFolder(server),
    env: { ...programEnvironment(), ...env },
    keep: ['stderr'],
  });
}

/** Without a folder of the user's choice, a server has one of its own for what it writes. */
function workingFolder({ id, name, cwd }: McpServerEntry): string {
  if (cwd) return expandHome(cwd);
  const folderName =
    String(name)
      .replace(/[^\p{L}\p{N} ._-]/gu, '_')
      .replace(/^\.+$/, '') || id;
  const folder = join(SERVERS_DIR, folderName);
  mkdirSync(folder, { recursive: true });
  return folder;
}
