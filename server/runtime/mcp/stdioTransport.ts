import { once } from 'node:events';
import { ReadBuffer, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { programEnvironment } from '../../config.ts';
import { type Program, startProgram } from '../../shared/program.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';

/**
 * Speaks to a server over the standard streams of its own process. Servers are often started by a launcher such
 * as `npx`, which leaves them behind when it alone is ended: so all that it has started goes with it.
 */
export function openStdio(server: McpServerEntry): Transport {
  const received = new ReadBuffer();
  let program: Program | null = null;

  const transport: Transport = {
    async start() {
      program = startServer(server);
      const { process: child, closed } = program;
      child.on('error', error => transport.onerror?.(error));
      child.stdout!.on('data', read);
      void closed.then(() => transport.onclose?.());
      void closed.then(() => logLastWords(program!, server.name));
      await once(child, 'spawn');
    },
    async send(message) {
      const { stdin } = program!.process;
      if (!stdin!.write(serializeMessage(message))) await once(stdin!, 'drain');
    },
    async close() {
      await program?.stop();
    },
  };

  function read(chunk: Buffer): void {
    try {
      received.append(chunk);
    } catch (error) {
      // The answer is too large to be held; without it the call would wait for its time-out.
      transport.onerror?.(error as Error);
      void transport.close();
      return;
    }
    while (readMessage()) {}
  }

  /** Servers also print other lines; they are passed over. */
  function readMessage(): boolean {
    try {
      const message = received.readMessage();
      if (message) transport.onmessage?.(message);
      return message !== null;
    } catch (error) {
      transport.onerror?.(error as Error);
      return true;
    }
  }

  return transport;
}

function startServer({ command = '', args, env, cwd }: McpServerEntry): Program {
  const words = [command, ...readArguments(args)];
  const options = {
    cwd: cwd || undefined,
    env: { ...programEnvironment(), ...env },
    keep: ['stderr' as const],
  };
  // Windows starts command files, as most launchers are, only through its shell.
  if (process.platform === 'win32') {
    return startProgram(words.map(word => `"${word}"`).join(' '), [], { ...options, shell: true });
  }
  return startProgram(command, words.slice(1), options);
}

/** The settings hold a list, or the JSON text of one. */
function readArguments(args: unknown): string[] {
  const list = typeof args === 'string' && args ? JSON.parse(args) : args || [];
  if (!Array.isArray(list)) throw new Error('args must be a list');
  return list.map(String);
}

/** Logs the end of what a server has said beside the protocol, as a rule why it failed. */
async function logLastWords(program: Program, name: string): Promise<void> {
  const words = await program.lastWords();
  if (words) console.log(`[MCP] '${name}' stderr: ${words.slice(-500)}`);
}
