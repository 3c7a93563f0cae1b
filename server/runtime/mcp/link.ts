import type { McpServerEntry, McpServerState } from '../../shared/records/runtime.ts';
import type { AskOptions, Connection } from './connection.ts';
import { describeFault, ForgottenConnection, safeWords } from './faults.ts';
import { noteState } from './states.ts';
import { type McpTool, readToolList } from './toolList.ts';

const LIST_TIMEOUT_MS = 10_000;
/** How long a connection is kept that nobody uses. */
const IDLE_MS = 10 * 60_000;
/** How long a server is left alone that has failed for the first time, */
const FIRST_REST_MS = 3000;
/** how much longer after each further time, */
const REST_GROWTH = 3;
/** and how long at most. */
const LONGEST_REST_MS = 300_000;

/** The one link to a server, shared by all agents; it connects when somebody needs the server. */
export interface Link {
  /** What the server last offered; null before it has told. */
  tools: () => McpTool[] | null;
  /** For how long the server is still left alone, and why. */
  resting: () => { forMs: number; reason: string };
  /** For how long the server has been starting; 0 when it isn't. */
  startingFor: () => number;
  connect: () => Promise<unknown>;
  ask: (method: string, params: object, options: AskOptions) => Promise<Record<string, unknown>>;
  /** Hangs up, and leaves the server alone for a while. */
  rest: (fault: Error) => void;
  /** Ends all that has to do with the server, also one that is still starting. */
  close: () => Promise<void>;
}

export function createLink(server: McpServerEntry): Link {
  const closing = new AbortController();
  let tools: McpTool[] | null = null;
  let connection: Promise<Connection> | null = null;
  let startedAt: number | null = null;
  let restsUntil = Number.NEGATIVE_INFINITY;
  let retryAt = '';
  let reason = '';
  /** Since it last did what it was asked. */
  let failures = 0;
  let calls = 0;
  let idle: NodeJS.Timeout | undefined;

  const note = (state: McpServerState) => {
    if (!closing.signal.aborted) noteState(server.id, state);
  };

  const readTools = async ({ ask }: Connection) => {
    const list = await readToolList(params => ask('tools/list', params, { timeoutMs: LIST_TIMEOUT_MS }));
    const { unusable } = list;
    tools = list.tools;
    note({ status: 'ready', tools: tools.length, ...(unusable.length > 0 && { unusable }) });
    console.log(`[MCP] '${server.name}' 发现 ${tools.length} 个工具`);
  };

  const start = async (): Promise<Connection> => {
    note({ status: 'starting' });
    startedAt = performance.now();
    // Few have such servers, and the protocol's library takes a while to load.
    const { openConnection } = await import('./connection.ts');
    const opened = await openConnection(server, {
      signal: closing.signal,
      onToolsChanged: () => void readTools(opened).catch(() => {}),
    });
    try {
      await readTools(opened);
    } catch (error) {
      void opened.close();
      throw error;
    }
    return opened;
  };

  const connect = (): Promise<Connection> => {
    if (connection) return connection;
    const opening = start().finally(() => {
      startedAt = null;
    });
    connection = opening;
    opening.then(
      async ({ ended }) => {
        waitForCalls();
        await ended;
        if (connection === opening) connection = null;
      },
      error => {
        if (closing.signal.aborted) return;
        console.warn(`[MCP] '${server.name}' 发现失败: ${safeWords(error.message, server)}`);
        rest(error);
      },
    );
    return opening;
  };

  const hangUp = async () => {
    const current = connection;
    connection = null;
    await current?.then(({ close }) => close()).catch(() => {});
  };

  const waitForCalls = () => {
    clearTimeout(idle);
    if (calls === 0) idle = setTimeout(hangUp, IDLE_MS).unref();
  };

  const rest = (fault: Error) => {
    void hangUp();
    // The calls of several agents end together, and one that finds no server fails twice.
    if (performance.now() >= restsUntil) {
      const forMs = Math.min(FIRST_REST_MS * REST_GROWTH ** failures++, LONGEST_REST_MS);
      restsUntil = performance.now() + forMs;
      retryAt = new Date(Date.now() + forMs).toISOString();
      reason = describeFault(fault, server);
    }
    note({ status: 'failed', reason, retryAt });
  };

  return {
    tools: () => tools,
    resting: () => ({ forMs: Math.max(restsUntil - performance.now(), 0), reason }),
    startingFor: () => (startedAt === null ? 0 : performance.now() - startedAt),
    connect,
    rest,
    async ask(method, params, options) {
      calls++;
      clearTimeout(idle);
      try {
        const used = connect();
        const { ask } = await used;
        const answer = await ask(method, params, options).catch(async error => {
          if (!(error instanceof ForgottenConnection)) throw error;
          // Another call may have greeted the server anew already.
          if (connection === used) await hangUp();
          return (await connect()).ask(method, params, options);
        });
        failures = 0;
        restsUntil = Number.NEGATIVE_INFINITY;
        return answer;
      } finally {
        calls--;
        waitForCalls();
      }
    },
    async close() {
      noteState(server.id, null);
      closing.abort(new Error('The server is no longer wanted'));
      clearTimeout(idle);
      await hangUp();
    },
  };
}
