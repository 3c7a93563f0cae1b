import type { ChildProcess } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { DATA_DIR, LITELLM_DEBUG, MODEL_REGISTRY_URL, programEnvironment } from '../../config.ts';
import { fetchOutside } from '../../shared/outside/index.ts';
import { resolveLitellmBin } from '../../shared/programs/gatewayProgram.ts';
import { type Program, startProgram, untilReady } from '../../shared/programs/program.ts';
import type { LlmEntry } from '../../shared/records/models.ts';
import { replaceFile } from '../../storage/jsonFile.ts';
import { gatewayConfig } from './gatewayConfig.ts';

const CONFIG_FILE = join(DATA_DIR, 'litellm-proxy', 'config.yaml');
const HOST = '127.0.0.1';
const FIRST_PORT = 18_000;
const PORT_COUNT = 1000;
const PORT_TRIES = 5;
const READY_TIMEOUT_MS = 60_000;
const PROBE_TIMEOUT_MS = 2000;

/** A gateway that the backend has started. */
export interface GatewayProcess {
  baseUrl: string;
  apiKey: string;
  /** Settles when the process has ended, in whatever way. */
  ended: Promise<unknown>;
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
  const gateway = spawnGateway(program, ['--config', CONFIG_FILE, '--host', HOST, '--port', port]);
  let isStopping = false;
  const stop = () => {
    isStopping = true;
    void gateway.stop();
  };
  gateway.ended.then(async ({ code, signal }) => {
    console.log(`[litellm-proxy] 进程退出 code=${code} signal=${signal}`);
    if (!isStopping) console.error(`[litellm-proxy] 退出前输出尾部:\n${await lastWordsOf(gateway)}`);
  });

  const state = await untilReady(gateway, () => isReady(baseUrl), READY_TIMEOUT_MS);
  if (state === 'ready') return { baseUrl, apiKey, ended: gateway.ended, stop };
  stop();
  const { code, signal } = await gateway.ended;
  const what =
    state === 'ended' ? `启动即退出（code=${code ?? signal}）` : `${READY_TIMEOUT_MS / 1000}s 内未就绪`;
  throw new Error(`litellm proxy ${what}。输出尾部:\n${await lastWordsOf(gateway)}`);
}

const lastWordsOf = async (gateway: Program) => (await gateway.lastWords()) || '(无输出)';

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

function spawnGateway(executable: string, args: string[]): Program {
  // From source the gateway is a script, and the backend's own Node is the one that can run it.
  const [command, ...script] = /\.c?[jt]s$/.test(executable) ? [process.execPath, executable] : [executable];
  const gateway = startProgram(command, [...script, ...args], {
    // The channel closes with the backend, however that ends: the gateway then ends too.
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: gatewayEnvironment(),
    keep: ['stdout', 'stderr'],
  });
  if (LITELLM_DEBUG) showOutput(gateway.process);
  return gateway;
}

function showOutput({ stdout, stderr }: ChildProcess): void {
  createInterface({ input: stdout! }).on('line', line => console.log(`[litellm] ${line}`));
  createInterface({ input: stderr! }).on('line', line => console.error(`[litellm-err] ${line}`));
}

function gatewayEnvironment(): NodeJS.ProcessEnv {
  // A gateway with an interpreter of its own is led astray by the settings of others on the machine.
  const own = Object.entries(programEnvironment()).filter(
    ([name]) => !name.toUpperCase().startsWith('PYTHON'),
  );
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

async function isReady(baseUrl: string): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS);
    return (await fetchOutside(`${baseUrl}/health/liveliness`, { signal })).ok;
  } catch {
    return false;
  }
}
