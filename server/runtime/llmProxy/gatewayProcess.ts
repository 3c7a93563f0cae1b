import { type ChildProcess, spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { DATA_DIR, MODEL_REGISTRY_URL } from '../../config.ts';
import { endWithBackend } from '../../shared/childProcess.ts';
import { resolveLitellmBin } from '../../shared/gatewayProgram.ts';
import type { LlmEntry } from '../../shared/records/models.ts';
import { replaceFile } from '../../storage/jsonFile.ts';
import { gatewayConfig } from './gatewayConfig.ts';
import { keepOutputTail } from './outputTail.ts';

const CONFIG_FILE = join(DATA_DIR, 'litellm-proxy', 'config.yaml');
const HOST = '127.0.0.1';
const FIRST_PORT = 18_000;
const PORT_COUNT = 1000;
const PORT_TRIES = 5;
const READY_TIMEOUT_MS = 60_000;
const PROBE_TIMEOUT_MS = 2000;
const LONGEST_PAUSE_MS = 800;

/** A gateway that the backend has started. */
export interface GatewayProcess {
  baseUrl: string;
  apiKey: string;
  /** Settles when the process has ended, in whatever way. */
  ended: Promise<void>;
  stop: () => void;
}

/**
 * Starts a gateway for these models and waits until it is ready. In the place of one that has died it takes over
 * the address and the key, which are all that the callers know.
 */
export async function startGatewayProcess(
  entries: LlmEntry[],
  predecessor?: Pick<GatewayProcess, 'baseUrl' | 'apiKey'>,
): Promise<GatewayProcess> {
  const program = resolveLitellmBin();
  if (!existsSync(program)) {
    throw new Error(
      `litellm 不可用: ${program}（dev 需 spike venv 或仓库 litellm-dist；prod 为打包 resources）`,
    );
  }
  const apiKey = predecessor?.apiKey ?? newMasterKey();
  writeConfigFile(gatewayConfig(entries, apiKey));
  const baseUrl = predecessor?.baseUrl ?? `http://${HOST}:${await findFreePort()}`;

  const { port } = new URL(baseUrl);
  const child = spawnGateway(program, ['--config', CONFIG_FILE, '--host', HOST, '--port', port]);
  const outputTail = keepOutputTail(child);
  let isStopping = false;
  const ended = new Promise<void>(resolve => {
    child.once('error', error => {
      console.error('[litellm-proxy] 进程无法启动:', error.message);
      resolve();
    });
    child.once('exit', async (code, signal) => {
      resolve();
      console.log(`[litellm-proxy] 进程退出 code=${code} signal=${signal}`);
      if (!isStopping) console.error(`[litellm-proxy] 退出前输出尾部:\n${await outputTail()}`);
    });
  });
  const stop = () => {
    isStopping = true;
    child.kill();
  };

  try {
    await waitUntilReady(baseUrl, child, outputTail);
  } catch (error) {
    stop();
    throw error;
  }
  return { baseUrl, apiKey, ended, stop };
}

function newMasterKey(): string {
  return `sk-vantrel-${Array.from({ length: 8 }, () => randomInt(36).toString(36)).join('')}`;
}

function writeConfigFile(content: string): void {
  replaceFile(CONFIG_FILE, content, { ownerOnly: true });
}

/** A running gateway has read it. */
export function removeConfigFile(): void {
  rmSync(CONFIG_FILE, { force: true });
}

async function findFreePort(): Promise<number> {
  for (let tries = 0; tries < PORT_TRIES; tries++) {
    const port = FIRST_PORT + randomInt(PORT_COUNT);
    if (await isFree(port)) return port;
  }
  throw new Error(`litellm proxy 找不到可用端口（${FIRST_PORT}-${FIRST_PORT + PORT_COUNT - 1} 均被占用）`);
}

async function isFree(port: number): Promise<boolean> {
  const server = createServer();
  try {
    server.listen(port, HOST);
    await once(server, 'listening');
    server.close();
    await once(server, 'close');
    return true;
  } catch {
    return false;
  }
}

function spawnGateway(program: string, args: string[]): ChildProcess {
  // From source the gateway is a script, and the backend's own Node is the one that can run it.
  const [command, ...script] = /\.c?[jt]s$/.test(program) ? [process.execPath, program] : [program];
  const child = spawn(command, [...script, ...args], {
    // The channel closes with the backend, however that ends: the gateway then ends too.
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: gatewayEnvironment(),
  });
  endWithBackend(child);
  return child;
}

function gatewayEnvironment(): NodeJS.ProcessEnv {
  // A gateway with an interpreter of its own is led astray by the settings of others on the machine.
  const own = Object.entries(process.env).filter(([name]) => !name.toUpperCase().startsWith('PYTHON'));
  return {
    ...Object.fromEntries(own),
    PYTHONUNBUFFERED: '1',
    PYTHONIOENCODING: 'utf-8',
    ...(MODEL_REGISTRY_URL && { LITELLM_MODEL_COST_MAP_URL: MODEL_REGISTRY_URL }),
    // The Node in PATH may be too old; inside the desktop shell the program is the shell's own.
    VANTREL_NODE: process.execPath,
    ...(process.versions.electron && { ELECTRON_RUN_AS_NODE: '1' }),
  };
}

/** A gateway that dies while starting is reported at once, not after the whole time limit. */
async function waitUntilReady(
  baseUrl: string,
  child: ChildProcess,
  outputTail: () => Promise<string>,
): Promise<void> {
  const deadline = Date.now() + READY_TIMEOUT_MS;
  for (let pause = 10; Date.now() < deadline; pause = Math.min(pause * 1.5, LONGEST_PAUSE_MS)) {
    const end = child.exitCode ?? child.signalCode;
    if (end !== null) {
      throw new Error(`litellm proxy 启动即退出（code=${end}）。输出尾部:\n${await outputTail()}`);
    }
    if (await isReady(baseUrl)) return;
    await sleep(pause);
  }
  throw new Error(`litellm proxy ${READY_TIMEOUT_MS / 1000}s 内未就绪。输出尾部:\n${await outputTail()}`);
}

async function isReady(baseUrl: string): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS);
    return (await fetch(`${baseUrl}/health/liveliness`, { signal })).ok;
  } catch {
    return false;
  }
}
