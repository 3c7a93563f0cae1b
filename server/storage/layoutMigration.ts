import { chmodSync, existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../shared/isRecord.ts';
import { renameSync } from '../shared/rename.ts';
import { writeJsonFile } from './jsonFile.ts';

const MODEL_KEYS = ['version', 'llm', 'llms', 'activeLlmId'];

/** Moves the settings files of older releases into `config/`. A file that already has a successor stays. */
export function migrateConfigLayout(dataDir: string): void {
  const moved: string[] = [];
  const attempt = (oldName: string, migrate: () => string | null) => {
    try {
      const item = existsSync(join(dataDir, oldName)) ? migrate() : null;
      if (item) moved.push(item);
    } catch (error) {
      console.warn(`[Config] 迁移 ${oldName} 失败（保留原文件）: ${(error as Error).message}`);
    }
  };

  for (const [oldName, newName] of [
    ['config.json', 'app.json'],
    ['plandeck-categories.json', 'plandeck-categories.json'],
  ] as const) {
    attempt(oldName, () => {
      const target = join(dataDir, 'config', newName);
      if (existsSync(target)) return null;
      move(join(dataDir, oldName), target);
      return `${oldName} → config/${newName}`;
    });
  }
  attempt('crewai-config.json', () => splitRuntimeConfig(dataDir));

  if (moved.length > 0) console.log(`[Config] 配置布局迁移完成: ${moved.join('；')}`);
}

/** There are keys in these files, and older releases let everybody read them. */
function move(from: string, to: string): void {
  renameSync(from, to);
  chmodSync(to, 0o600);
}

function splitRuntimeConfig(dataDir: string): string | null {
  const oldFile = join(dataDir, 'crewai-config.json');
  const modelsFile = join(dataDir, 'config', 'models.json');
  const runtimeFile = join(dataDir, 'config', 'runtime.json');
  if (existsSync(modelsFile) || existsSync(runtimeFile)) return null;

  const old: unknown = JSON.parse(readFileSync(oldFile, 'utf8'));
  if (!isRecord(old)) throw new Error('not a JSON object');
  const entries = Object.entries(old);
  const models = Object.fromEntries(entries.filter(([key]) => MODEL_KEYS.includes(key)));
  const runtime = Object.fromEntries(entries.filter(([key]) => !MODEL_KEYS.includes(key)));

  const testStates = takeTestStates(models);
  writeJsonFile(modelsFile, models, { ownerOnly: true });
  try {
    writeJsonFile(runtimeFile, runtime, { ownerOnly: true });
  } catch (error) {
    // One half alone would keep the next start from trying again.
    rmSync(modelsFile);
    throw error;
  }
  if (Object.keys(testStates).length > 0) writeJsonFile(join(dataDir, '.model-test-state.json'), testStates);
  move(oldFile, `${oldFile}.bak`);
  return 'crewai-config.json → config/models.json + config/runtime.json（旧文件留存 .bak）';
}

/** Test results used to lie in the model entries; they now have a file of their own. */
function takeTestStates(models: Record<string, unknown>): Record<string, { failed: boolean; at: string }> {
  const states: Record<string, { failed: boolean; at: string }> = {};
  const at = new Date().toISOString();
  for (const entry of Array.isArray(models.llms) ? models.llms : []) {
    if (!isRecord(entry) || !('lastTestFailed' in entry)) continue;
    states[String(entry.id)] = { failed: Boolean(entry.lastTestFailed), at };
    delete entry.lastTestFailed;
  }
  if (isRecord(models.llm)) delete models.llm.lastTestFailed;
  return states;
}
