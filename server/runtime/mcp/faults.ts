import { t } from '../../i18n/index.ts';
import { hideKeys } from '../../shared/keys/index.ts';
import type { McpServerEntry } from '../../shared/records/runtime.ts';
import { readArguments } from './programFiles.ts';

/** Characters of a server's own words that are told. */
export const EXCERPT = 500;

/** What a server, or whoever fails to reach it, says, without the keys in its settings. */
export function safeWords(words: string, server: McpServerEntry): string {
  let args: string[] = [];
  try {
    args = readArguments(server.args);
  } catch {
    // With such arguments it was never started.
  }
  return hideKeys(words, { ...server, args });
}

/** The server can't be reached, was lost or didn't answer in time; all else that fails is an answer of the server. */
export class ServerFault extends Error {
  override name = 'ServerFault';
}

export class TimeoutFault extends ServerFault {}

/** The server has restarted and knows nothing of the connection: the request was not looked at. */
export class ForgottenConnection extends ServerFault {}

/** The result of the work, or a failure: with `message` when it takes too long, or when the signal aborts. */
export async function within<Result>(
  work: Promise<Result>,
  ms: number,
  message: string,
  signal?: AbortSignal,
): Promise<Result> {
  const end = Promise.withResolvers<never>();
  const timer = setTimeout(() => end.reject(new TimeoutFault(message)), ms);
  const abort = () => end.reject(signal?.reason);
  signal?.addEventListener('abort', abort, { once: true });
  if (signal?.aborted) abort();
  try {
    return await Promise.race([work, end.promise]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

/** Tells the user why a server doesn't work, as far as that is known. */
export function describeFault(fault: Error, server: McpServerEntry): string {
  return safeWords(reasonOf(fault, server), server);
}

/** What people paste from instructions, such as `npx -y package`. Only in paths are blanks part of the program. */
const LINE = /^[\w.-]+\s+\S/;

function reasonOf(fault: Error, { transport, command }: McpServerEntry): string {
  const { code } = (fault.cause ?? fault) as { code?: string | number };
  if (fault instanceof TimeoutFault) return t('mcp.noAnswer');
  if (transport === 'stdio') {
    if (code !== 'ENOENT') return fault.message;
    return t(LINE.test(command ?? '') ? 'mcp.commandIsLine' : 'mcp.programMissing', { command });
  }
  if (code === 421) return t('mcp.workbench');
  if (code === 401 || code === 403) return t('mcp.loginNeeded', { status: code });
  return typeof code === 'number' && code >= 300 ? t('mcp.httpStatus', { status: code }) : fault.message;
}
