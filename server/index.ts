import './lifecycle/searchPath.ts';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { createApp } from './app.ts';
import { API_KEY, CONFIG_DIR, DATA_DIR, IS_DESKTOP, IS_DEV, PORT } from './config.ts';
import { broadcast, closeAllConnections } from './events/sse.ts';
import { setLocale } from './i18n/index.ts';
import { autoRunEnterpriseSetup } from './lifecycle/enterpriseSetup.ts';
import { acquireLock, releaseLock } from './lifecycle/instanceLock.ts';
import * as loopWatchdog from './lifecycle/loopWatchdog.ts';
import { parentPort } from './lifecycle/parentPort.ts';
import { startPart, stopParts } from './lifecycle/parts.ts';
import { readPortFile, removePidFiles, writePidFile, writePortFile } from './lifecycle/processFiles.ts';
import { explainStartFailure } from './lifecycle/startFailure.ts';
import { logComponent, logStartup, setPhase, systemState } from './lifecycle/systemState.ts';
import { initDb } from './models/db.ts';
import { migrateLlmFormats } from './runtime/llmProxy/formatMigration.ts';
import { disconnectBuiltInRuntime, initAdapters } from './services/adapters/wiring.ts';
import { listAgents, seedDefaults } from './services/agents/index.ts';
import { endChats } from './services/chat/index.ts';
import { endRuns } from './services/crews/index.ts';
import { getModelCatalog } from './services/llm/modelCatalog.ts';
import {
  reconcileInterrupted,
  startPatrol,
  startScheduler,
  startWorkflow,
} from './services/workflow/index.ts';
import { endChildren } from './shared/childProcess.ts';
import { setBackendPort } from './shared/loopback.ts';
import { augmentPath } from './shared/pathEnv.ts';
import { removeUnfinishedFiles } from './storage/jsonFile.ts';
import { AGENTS_DIR } from './storage/personas/index.ts';
import { migrateAgentPrefixes, PLANDECKS_DIR, PLANDECKS_MD_DIR } from './storage/plandecks/index.ts';

/** Agents may hold up the end for this long, */
const CHATS_END_TIMEOUT_MS = 1000;
/** and open streams and slow requests for this long. */
const HTTP_CLOSE_TIMEOUT_MS = 2000;

const app = createApp();
let httpServer: Server | null = null;
let starting: Promise<void> | null = null;
let stopping: Promise<void> | null = null;

/** Starts the backend; each step relies on the ones before it. */
export function start(): Promise<void> {
  starting ??= runStart();
  return starting;
}

async function runStart(): Promise<void> {
  if (!acquireLock()) terminateProcess(1);
  for (const folder of [DATA_DIR, CONFIG_DIR, AGENTS_DIR, PLANDECKS_DIR, PLANDECKS_MD_DIR]) {
    removeUnfinishedFiles(folder);
  }

  setPhase(1, '环境检查开始');
  setPhase(1, '数据库初始化开始');
  openDatabase();
  updateModelList();
  updatePlandecks();
  seedDefaults();

  setPhase(3, 'HTTP 服务启动');
  await listen();

  setPhase(4, 'AI 子系统启动');
  await augmentPath();
  await startPart('CrewAI service', async () => {
    await initAdapters();
    return disconnectBuiltInRuntime;
  });
  await startPart('Step patrol', startPatrol);
  await startPart('Scheduler', () => startScheduler(startWorkflow));
  checkAgentRuntime();
  if (!API_KEY) {
    console.warn('[WARNING] MORLITH_API_KEY not set. API requests are currently unauthenticated.');
  }

  setPhase(5, '系统就绪');
  broadcast('system_ready', { timestamp: new Date().toISOString() });
  logComponent('backend', 'info', 'System startup complete');

  await autoRunEnterpriseSetup();
}

function openDatabase(): void {
  try {
    initDb();
    reconcileInterrupted();
    systemState.database.status = 'up';
    logComponent('database', 'info', 'Database initialized');
    logStartup('info', '数据库初始化完成');
  } catch (error) {
    const { message } = error as Error;
    systemState.database.status = 'down';
    logComponent('database', 'error', `Database init failed: ${message}`);
    logStartup('error', `数据库初始化失败: ${message}`);
    console.error('[Startup] Database initialization failed:', explainStartFailure(error) ?? error);
    terminateProcess(1);
  }
}

function updateModelList(): void {
  try {
    migrateLlmFormats();
  } catch (error) {
    console.warn('[litellm-proxy] 模型格式迁移失败:', (error as Error).message);
  }
}

function updatePlandecks(): void {
  try {
    migrateAgentPrefixes();
  } catch (error) {
    console.warn('[Plandeck] Migration failed:', (error as Error).message);
  }
}

/** Without readable agents the workbench still runs, and says so. */
function checkAgentRuntime(): void {
  try {
    listAgents();
    logStartup('info', 'Agent 运行时已就绪');
  } catch {
    systemState.crewai.status = 'down';
    logStartup('warn', 'Agent 运行时配置不可读，系统以降级模式运行');
  }
}

/** Binds the loopback interface and tells the desktop shell the port. */
async function listen(): Promise<void> {
  // At the address of the last time, pages that are still open find the backend again.
  const server = await (PORT === 0 ? bind(readPortFile()).catch(() => bind(0)) : bind(PORT));
  httpServer = server;
  server.on('error', error => console.error('[Server] HTTP server error:', error));
  const { port } = server.address() as AddressInfo;
  setBackendPort(port);
  writePortFile(port);
  systemState.backend.status = 'up';
  writePidFile();
  loopWatchdog.start();
  getModelCatalog().catch(error => console.warn('[ModelCatalog] 初始化失败:', error.message));
  logStartup('info', `HTTP 服务启动于端口 ${port}`);
  console.log(`Morlith server running on port ${port}`);
  if (IS_DEV) console.log(`API: http://127.0.0.1:${port}/api\nHealth: http://127.0.0.1:${port}/health`);
}

function bind(port: number): Promise<Server> {
  return new Promise((resolve, reject) => {
    const bound = app.listen(port, '127.0.0.1', error => (error ? reject(error) : resolve(bound)));
  });
}

/** Stops everything in order; a second call joins the first. */
export function shutdown(signal = 'SIGTERM', exitCode = 0): Promise<void> {
  stopping ??= runShutdown(signal, exitCode);
  return stopping;
}

async function runShutdown(signal: string, exitCode: number): Promise<void> {
  console.log(`[Shutdown] Received ${signal}, cleaning up...`);
  systemState.backend.status = 'shutting_down';
  // Turns report over HTTP, so their replies are kept as long as the server is open.
  await atMost(CHATS_END_TIMEOUT_MS, Promise.allSettled([endChats(), endRuns()]));
  const server = httpServer;
  if (server) await atMost(HTTP_CLOSE_TIMEOUT_MS, new Promise(resolve => server.close(resolve)));
  console.log('[Shutdown] HTTP server closed');
  closeAllConnections();
  console.log('[Shutdown] SSE connections closed');
  await stopParts();
  console.log('[Shutdown] CrewAI service stopped');
  removePidFiles();
  releaseLock();
  console.log('[Shutdown] Cleanup complete');
  // Embedded in a host program, the process belongs to the host.
  if (parentPort || !IS_DESKTOP) terminateProcess(exitCode);
}

async function atMost(timeoutMs: number, work: Promise<unknown>): Promise<void> {
  const waiting = new AbortController();
  const timeLimit = sleep(timeoutMs, null, { signal: waiting.signal }).catch(() => {});
  await Promise.race([work, timeLimit]);
  waiting.abort();
}

/** Under the shell the process kills itself: exit hooks would run while its message port is torn down. */
function terminateProcess(code = 0): never {
  if (parentPort) {
    endChildren();
    process.kill(process.pid, 'SIGKILL');
  }
  process.exit(code);
}

function shutDownAfter(signal: string, exitCode = 0): void {
  shutdown(signal, exitCode).catch(error => {
    console.error('[Shutdown] failed:', error);
    terminateProcess(1);
  });
}

// The last one comes when the terminal's window is closed.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => shutDownAfter(signal));
process.on('uncaughtException', error => {
  console.error('[FATAL] Uncaught exception:', error);
  shutDownAfter('uncaughtException', 1);
});
process.on('unhandledRejection', (reason, operation) => {
  console.error('[FATAL] Unhandled rejection at:', operation, 'reason:', reason);
  shutDownAfter('unhandledRejection', 1);
});
parentPort?.onMessage(message => {
  if (message.type === 'set-locale') setLocale(message.locale);
  if (message.type === 'shutdown') shutDownAfter('shutdown');
});
// Left alone by a shell that crashed, the backend would keep the next one from starting.
parentPort?.onClose(() => shutDownAfter('disconnect'));
// Run from the source without main.ts, it starts all the same.
if (import.meta.main) void import('./main.ts');
