/*
 * Brings the whole backend up in a fixed order and takes it down again in the reverse one. start()
 * prepares folders, lock, settings and database, then opens the HTTP server, and after that starts
 * what runs agents; each part registered on the way brings the function that ends it. shutdown()
 * runs those functions. Both keep their promise in this module, so repeated calls join the first.
 * Loading the module already attaches the handlers for signals, faults and shell messages to the
 * process. The bare import stands first because modules are evaluated in the order of their
 * imports.
 */
import './lifecycle/searchPath.ts';
import { createApp } from './app.ts';
import { API_KEY, CONFIG_DIR, DATA_DIR, IS_DESKTOP, UPLOADS_DIR } from './config.ts';
import { broadcast } from './events/sse.ts';
import { setLocale } from './i18n/index.ts';
import { watchClock } from './lifecycle/clockWatch.ts';
import { makeDataFolders } from './lifecycle/dataDirectory.ts';
import { refuseEmptiedDatabase } from './lifecycle/emptiedDatabase.ts';
import { autoRunEnterpriseSetup } from './lifecycle/enterpriseSetup.ts';
import { listen } from './lifecycle/httpServer.ts';
import { acquireLock, releaseLock } from './lifecycle/instanceLock.ts';
import * as loopWatchdog from './lifecycle/loopWatchdog.ts';
import { parentPort } from './lifecycle/parentPort.ts';
import { startPart, stopParts } from './lifecycle/parts.ts';
import { removePidFiles } from './lifecycle/processFiles.ts';
import { explainStartFailure } from './lifecycle/startFailure.ts';
import { logComponent, logStartup, setPhase, systemState } from './lifecycle/systemState.ts';
import { initDb } from './models/db.ts';
import { keepBooks } from './runtime/llm/index.ts';
import { migrateLlmFormats } from './runtime/llmProxy/index.ts';
import { closeMcpServers } from './runtime/mcp/index.ts';
import { offerServices } from './runtime/tools/index.ts';
import { disconnectBuiltInRuntime, initAdapters } from './services/adapters/wiring.ts';
import { listAgents, seedDefaults } from './services/agents/index.ts';
import { endDeletedApps, packages, programs, settleFileChanges } from './services/apps/index.ts';
import { endDeletedBrowsers } from './services/browser/index.ts';
import { reconcileChats } from './services/chat/index.ts';
import { startExchange } from './services/company/index.ts';
import { startConnectors } from './services/connectors/index.ts';
import { endDeletedCrews, endRuns } from './services/crews/index.ts';
import { keepNews, startHookEngine } from './services/hooks/index.ts';
import { finishImports, migrateFlatDocs, startKnowledge } from './services/knowledge/index.ts';
import { getModelCatalog, officialChannel } from './services/llm/index.ts';
import { startMail } from './services/mail/index.ts';
import {
  assembleKnowledge,
  getRow,
  getTable,
  reconcileBatches,
  syncExisting,
  watchClaims,
} from './services/map/index.ts';
import { teamWork } from './services/teamWork.ts';
import { toolServices } from './services/toolServices.ts';
import { endChats, endDeletedAgents, send } from './services/turns/index.ts';
import { resumeTeamTwins } from './services/twins/index.ts';
import {
  reconcileInterrupted,
  startPatrol,
  startScheduler,
  startWorkflow,
} from './services/workflow/index.ts';
import { atMost } from './shared/atMost.ts';
import { endChildren } from './shared/programs/childProcess.ts';
import { augmentPath } from './shared/programs/pathEnv.ts';
import { storageCode } from './shared/storageCode.ts';
import { removeUnfinishedFiles } from './storage/jsonFile.ts';
import { migrateConfigLayout } from './storage/layoutMigration.ts';
import { AGENTS_DIR } from './storage/personas/index.ts';
import {
  migrateAgentPrefixes,
  PLANDECKS_DIR,
  PLANDECKS_MD_DIR,
  recoverCutTexts,
} from './storage/plandecks/index.ts';
import { loadConfig } from './storage/settings/index.ts';

/** Agents may hold up the end for this long. */
const CHATS_END_TIMEOUT_MS = 1000;

/**
 * Made on loading, but nobody can reach it until runStart listens with it.
 */
const app = createApp();
/**
 * Never set back to null: after a failure, or after a shutdown, start() returns the old promise
 * and does not start again.
 */
let starting: Promise<void> | null = null;
let stopping: Promise<void> | null = null;

/** Starts the backend. Each step relies on the ones before it, and the parts end in reverse order. */
export function start(): Promise<void> {
  starting ??= runStart();
  return starting;
}

/**
 * startPart calls the function it is given and keeps what that returns as the way to end the part.
 * Forms like () => leaveNoFiles therefore start nothing: they only enter an ending at this place
 * in the order. Moving a line changes the shutdown as well as the start.
 */
async function runStart(): Promise<void> {
  // The lock file lies in the data directory, so the folders have to exist first.
  makeDataFolders();
  // Whoever fails to get the lock leaves here, before the clean-up below is registered and before
  // anything in the directory is touched.
  if (!acquireLock()) terminateProcess(1);
  // Registered first and so ended last: the lock is held until the other parts have stopped, and
  // no second backend can come in while they still write.
  await startPart('Process files', () => leaveNoFiles);
  // Needs the lock: without it, these could be files that a running backend is writing at this
  // moment.
  for (const folder of [DATA_DIR, CONFIG_DIR, UPLOADS_DIR, AGENTS_DIR, PLANDECKS_DIR, PLANDECKS_MD_DIR]) {
    removeUnfinishedFiles(folder);
  }
  // Comes before the settings are read for the first time, which the next line does.
  migrateConfigLayout(DATA_DIR);
  speakStoredLanguage();

  setPhase(1, '环境检查开始');
  setPhase(1, '数据库初始化开始');
  updateModelList();
  // Returns only with an open database; on failure the process ends inside. Everything below may
  // rely on it.
  openDatabase();
  await startPart('Clock', watchClock);
  // The repairs and migrations from here on are finished before the server listens, so no request
  // meets data that is half moved.
  await packages.undoCutImports();
  await settleFileChanges();
  updatePlandecks();
  migrateFlatDocs();
  await finishImports();
  seedDefaults();
  offerServices(toolServices);
  keepBooks(officialChannel.officialBooks);

  setPhase(3, 'HTTP 服务启动');
  // It leaves after the last page, which would take its end for a failure.
  await startPart('CrewAI service', () => disconnectBuiltInRuntime);
  await startPart('Knowledge', () => startKnowledge());
  await startPart('Claimed rows', () => watchClaims());
  await startPart('Waiting news', keepNews);
  // Marked essential, so a failure to listen ends the start: with its PORT taken, the process
  // exits with code 1. From here on pages can connect, though the agents are not ready yet.
  await startPart('HTTP server', () => listen(app), { essential: true });
  // It hears of the last calls of all chats before it reports for the last time.
  await startPart('Company server', startExchange);
  // Only the ending is registered here. As it stands before the chats, it runs after them, so
  // agents that are finishing do not lose their tools first.
  await startPart('MCP servers', () => closeMcpServers);
  await startPart('Programs of apps', () => programs.shutdown);
  await startPart('Deleted agents', endDeletedAgents);
  await startPart('Deleted crews', endDeletedCrews);
  await startPart('Deleted browsers', endDeletedBrowsers);
  await startPart('Deleted apps', endDeletedApps);
  // Ends before the app programs, the MCP servers, the company exchange and the HTTP server, all
  // registered above, so the last words of a chat can still get through.
  await startPart('Chats', () => endConversations);
  loopWatchdog.start();
  // Not awaited: the start goes on without the catalogue, and a failure leaves no more than a
  // warning.
  getModelCatalog().catch(error => console.warn('[ModelCatalog] 初始化失败:', error.message));

  setPhase(4, 'AI 子系统启动');
  // Awaited before the adapters and the parts after them, which may look for programs on the
  // search path.
  await augmentPath();
  await initAdapters();
  await startPart('Step patrol', startPatrol);
  await startPart('Scheduler', () => startScheduler(startWorkflow));
  // The trigger engine receives the functions for sending, knowledge and table rows as arguments;
  // they are joined to it here.
  await startPart('Trigger engine', () => startHookEngine(send, assembleKnowledge, { getRow, getTable }));
  syncExisting();
  await startPart('Mail', startMail);
  await startPart('Team twins', resumeTeamTwins);
  await startPart('Team work', () => teamWork.start());
  // They end first: nobody is taken in while the agents stop.
  await startPart('Connectors', startConnectors);
  checkAgentRuntime();
  if (!API_KEY) {
    console.warn('[WARNING] MORLITH_API_KEY not set. API requests are currently unauthenticated.');
  }

  setPhase(5, '系统就绪');
  // Reaches pages that connected since the server began to listen and have been waiting through
  // phase 4.
  broadcast('system_ready', { timestamp: new Date().toISOString() });
  logComponent('backend', 'info', 'System startup complete');

  // Stands after the announcement, so a long setup does not hold up the ready state. The promise
  // of start() still waits for it, and fails if it fails.
  await autoRunEnterpriseSetup();
}

/**
 * Unreadable settings do not stop the start: the language stays as it was, and a warning is
 * printed.
 */
function speakStoredLanguage(): void {
  try {
    setLocale(loadConfig().locale);
  } catch (error) {
    console.warn('[Startup] The settings name no language:', (error as Error).message);
  }
}

/**
 * Opens the database and settles what the last run left unfinished. Any error in here is final,
 * since the rest of the start depends on it.
 */
function openDatabase(): void {
  try {
    // Must precede initDb, which would turn an emptied file into a valid new database and hide the
    // loss.
    refuseEmptiedDatabase();
    initDb();
    // The four calls from here on deal with work that was cut off. They run before the scheduler,
    // the triggers and the chats start anything new, so what they find open can only come from an
    // earlier run.
    officialChannel.recoverInterruptedAttempts();
    reconcileInterrupted();
    reconcileChats();
    reconcileBatches();
    systemState.database.status = 'up';
    logComponent('database', 'info', 'Database initialized');
    logStartup('info', '数据库初始化完成');
  } catch (error) {
    const { message } = error as Error;
    systemState.database.status = 'down';
    logComponent('database', 'error', `Database init failed: ${message}`);
    logStartup('error', `数据库初始化失败: ${message}`);
    // Prints the advice if the failure is a known kind, as for a damaged file, and the bare error
    // otherwise.
    console.error('[Startup] Database initialization failed:', explainStartFailure(error) ?? error);
    // Leaves at once without stopping parts in order; the HTTP server and the agents have not been
    // started yet.
    terminateProcess(1);
  }
}

/**
 * A failed conversion is only a warning: the start goes on with the formats as they are.
 */
function updateModelList(): void {
  try {
    migrateLlmFormats();
  } catch (error) {
    console.warn('[litellm-proxy] 模型格式迁移失败:', (error as Error).message);
  }
}

/**
 * Both steps share one try, so if the first throws, the second is left out for this start, which
 * goes on all the same.
 */
function updatePlandecks(): void {
  try {
    migrateAgentPrefixes();
    recoverCutTexts();
  } catch (error) {
    console.warn('[Plandeck] Migration failed:', (error as Error).message);
  }
}

/** Without readable agents the workbench still runs, and says so. */
function checkAgentRuntime(): void {
  try {
    // The list itself is not used. The call is a probe, and what counts is whether it throws.
    listAgents();
    logStartup('info', 'Agent 运行时已就绪');
  } catch {
    systemState.crewai.status = 'down';
    logStartup('warn', 'Agent 运行时配置不可读，系统以降级模式运行');
  }
}

/**
 * allSettled waits for both even if one of them fails, so a fault while ending the chats does not
 * cut the runs short. After 1000 ms the shutdown goes on without them.
 */
function endConversations(): Promise<void> {
  return atMost(CHATS_END_TIMEOUT_MS, Promise.allSettled([endChats(), endRuns()]));
}

/**
 * The pid files go first. Once the lock is released another backend may start and write its own,
 * which a later removal would take away.
 */
function leaveNoFiles(): void {
  removePidFiles();
  releaseLock();
}

/** Stops everything in order; a second call joins the first. */
export function shutdown(signal = 'SIGTERM', exitCode = 0): Promise<void> {
  // The first call decides signal and exit code. If SIGTERM has begun the shutdown and an uncaught
  // error follows, shutdown('uncaughtException', 1) gets the running promise and the process still
  // ends with 0.
  stopping ??= runShutdown(signal, exitCode);
  return stopping;
}

/**
 * Ends the process in two cases: under a shell, and when run on its own outside the desktop. A
 * desktop host without a message port gets its promise resolved and goes on.
 */
async function runShutdown(signal: string, exitCode: number): Promise<void> {
  console.log(`[Shutdown] Received ${signal}, cleaning up...`);
  // Set before the parts stop; endAfterFault reads it and from now on no longer passes over a full
  // disk.
  systemState.backend.status = 'shutting_down';
  await stopParts();
  console.log('[Shutdown] Cleanup complete');
  // Embedded in a host program, the process belongs to the host.
  if (parentPort || !IS_DESKTOP) terminateProcess(exitCode);
}

/** Under the shell the process kills itself: exit hooks would run while its message port is torn down. */
function terminateProcess(code = 0): never {
  // SIGKILL runs no exit hooks, so the child processes have to be ended by hand before it, or they
  // would live on. The exit code is not passed on this way.
  if (parentPort) {
    endChildren();
    process.kill(process.pid, 'SIGKILL');
  }
  process.exit(code);
}

/**
 * Meant for event handlers, which cannot wait for a promise. A rejection has to be caught here;
 * left alone it would reach the unhandledRejection handler, which calls this function again.
 */
function shutDownAfter(signal: string, exitCode = 0): void {
  shutdown(signal, exitCode).catch(error => {
    console.error('[Shutdown] failed:', error);
    terminateProcess(1);
  });
}

/** What a full disk has refused is lost either way. Ending would take along what still works, and start again into the same. */
function endAfterFault(signal: string, error: unknown): void {
  // The process stays only if both hold: it is up, and the error is DISK_FULL. A full disk during
  // the start or the shutdown, like any other fault, leads to an end with code 1.
  if (systemState.backend.status !== 'up' || storageCode(error) !== 'DISK_FULL') shutDownAfter(signal, 1);
}

// Whoever reads what is printed may go away. Unheard, each failed line would be a fault to report with another one.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
// The last one comes when the terminal's window is closed.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => shutDownAfter(signal));
// With this handler attached, Node no longer ends the process by itself, so endAfterFault has to
// decide.
process.on('uncaughtException', error => {
  console.error('[FATAL] Uncaught exception:', error);
  endAfterFault('uncaughtException', error);
});
// Anything can be thrown, so the reason need not be an Error and is handed on as unknown.
process.on('unhandledRejection', (reason, operation) => {
  console.error('[FATAL] Unhandled rejection at:', operation, 'reason:', reason);
  endAfterFault('unhandledRejection', reason);
});
// Without a shell there is no port and nothing is attached. A message of another type matches none
// of the conditions and is ignored.
parentPort?.onMessage(message => {
  if (message.type === 'set-locale') setLocale(message.locale);
  // The shell has written the settings itself.
  if (message.type === 'config-changed') broadcast('config_updated', {});
  // Goes the same way as a signal, so the lock is released and the parts end in order before the
  // process kills itself.
  if (message.type === 'shutdown') shutDownAfter('shutdown');
});
// Run from the source without main.ts, it starts all the same.
if (import.meta.main) void import('./main.ts');
