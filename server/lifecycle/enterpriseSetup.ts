/*
 * Looks for a folder with a company's configuration when the backend starts, and has a separate
 * Node process import it. The script reports back by its exit code alone, and a marker file in the
 * data directory keeps later starts from repeating a finished import. A failure is logged and goes
 * no further, so the backend runs on without the import.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { APP_DIR, DATA_DIR, ENTERPRISE_CONFIG_DIR, IS_DESKTOP, PORT } from '../config.ts';
import { startProgram } from '../shared/programs/program.ts';
import { readJsonFile } from '../storage/jsonFile.ts';
import { logStartup } from './systemState.ts';

/** Imports a company's prepared configuration once; the set-up script marks when that is done. */
export async function autoRunEnterpriseSetup(): Promise<void> {
  const marker = readJsonFile<{ completed?: unknown }>(
    join(DATA_DIR, 'enterprise-setup-done.json'),
    () => ({}),
  );
  // Only a literal `true` counts. Without it, as after a failed import, the next start tries
  // again.
  if (marker.completed === true) return;
  const folder = configFolder();
  if (!folder) return;

  logStartup('info', `检测到企业配置文件夹: ${folder}`);
  console.log(`[Startup] 正在导入企业配置: ${folder}`);
  try {
    await runSetupScript(folder);
    logStartup('info', '企业配置导入完成');
  } catch (error) {
    const { message } = error as Error;
    logStartup('warn', `企业配置导入失败: ${message}`);
    console.warn('[Startup] enterprise setup:', message);
  }
}

function configFolder(): string | undefined {
  // The shell's resources folder; a plain process looks where it was started.
  const resources = (process as unknown as { resourcesPath?: string }).resourcesPath ?? process.cwd();
  // The order is the precedence: a configured folder that exists wins over the two default places.
  return [
    ENTERPRISE_CONFIG_DIR,
    join(APP_DIR, 'enterprise-config'),
    join(resources, 'enterprise-config'),
  ].find(folder => folder !== '' && existsSync(folder));
}

async function runSetupScript(folder: string): Promise<void> {
  const script = join(APP_DIR, 'scripts', 'setup-enterprise.mjs');
  // In the desktop app `execPath` is Electron, which runs a script like plain Node only with
  // `ELECTRON_RUN_AS_NODE` set.
  const setup = startProgram(process.execPath, [script, folder], {
    stdio: 'inherit',
    cwd: IS_DESKTOP ? undefined : APP_DIR,
    // With the backend's key, as it calls the backend.
    env: {
      ...process.env,
      MORLITH_PORT: String(PORT),
      ...(IS_DESKTOP && { ELECTRON_RUN_AS_NODE: '1' }),
    },
  });
  const { code } = await setup.ended;
  if (code !== 0) throw new Error(`Enterprise setup exited with code ${code}`);
}
