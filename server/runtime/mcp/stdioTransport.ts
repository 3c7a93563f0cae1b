import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { ReadBuffer, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { endGroup, endWithBackend } from '../../shared/childProcess.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';

const IS_WINDOWS = process.platform === 'win32';
/** How long a server may take to end by itself once nobody speaks to it. */
const FAREWELL_MS = 2000;

/**
 * Speaks to a server over the standard streams of its own process. Servers are often started by a launcher such
 * as `npx`, which leaves them behind when it alone is ended: so the whole process group goes.
 */
export function openStdio(server: McpServerEntry): Transport {
  const received = new ReadBuffer();
  let child: ChildProcess | null = null;
  let closing: Promise<void> | null = null;

  const transport: Transport = {
    async start() {
      child = startServer(server);
      endWithBackend(child, { group: true });
      child.on('error', error => transport.onerror?.(error));
      child.stdin!.on('error', error => transport.onerror?.(error));
      child.stdout!.on('data', read);
      child.once('close', () => transport.onclose?.());
      logLastWords(child.stderr!, server.name);
      await once(child, 'spawn');
    },
    async send(message) {
      if (!child!.stdin!.write(serializeMessage(message))) await once(child!.stdin!, 'drain');
    },
    close() {
      closing ??= child ? endServer(child) : Promise.resolve();
      return closing;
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

function startServer({ command = '', args, env, cwd }: McpServerEntry): ChildProcess {
  const words = [command, ...readArguments(args)];
  const options = {
    cwd: cwd || undefined,
    env: { ...process.env, ...env },
    windowsHide: true,
  };
  // Windows starts command files, as most launchers are, only through its shell.
  if (IS_WINDOWS) return spawn(words.map(word => `"${word}"`).join(' '), { ...options, shell: true });
  return spawn(command, words.slice(1), { ...options, detached: true });
}

async function endServer(child: ChildProcess): Promise<void> {
  if (child.exitCode === null && child.signalCode === null) {
    const ended = once(child, 'exit');
    child.stdin!.end();
    await Promise.race([ended, sleep(FAREWELL_MS, null, { ref: false })]);
  }
  endGroup(child);
}

/** The settings hold a list, or the JSON text of one. */
function readArguments(args: unknown): string[] {
  const list = typeof args === 'string' && args ? JSON.parse(args) : args || [];
  if (!Array.isArray(list)) throw new Error('args must be a list');
  return list.map(String);
}

/** Logs the end of what a server has said beside the protocol, as a rule why it failed. */
function logLastWords(stream: Readable, name: string): void {
  const decoder = new TextDecoder(IS_WINDOWS ? 'gbk' : 'utf-8');
  let tail = '';
  stream.on('data', (chunk: Buffer) => {
    tail = (tail + decoder.decode(chunk, { stream: true })).split('\n').slice(-5).join('\n').slice(-5000);
  });
  stream.once('end', () => {
    if (tail.trim()) console.log(`[MCP] '${name}' stderr: ${tail.slice(-500)}`);
  });
}
