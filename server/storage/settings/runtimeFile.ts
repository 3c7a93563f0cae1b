import { join } from 'node:path';
import { CONFIG_DIR } from '../../config.ts';
import { isRecord } from '../../shared/isRecord.ts';
import type { McpServerEntry, RuntimeConfig } from '../../shared/records/runtime.ts';
import { MASK } from '../../shared/rules/mask.ts';
import { readJsonFile, writeJsonFile } from '../jsonFile.ts';

export const RUNTIME_FILE = join(CONFIG_DIR, 'runtime.json');

/** Crews, MCP servers and web search as they are stored now; callers read, change and write in one go. */
export function loadRuntime(): RuntimeConfig {
  return readJsonFile<RuntimeConfig>(RUNTIME_FILE, () => ({}));
}

export function saveRuntime(config: RuntimeConfig): void {
  writeJsonFile(RUNTIME_FILE, config, { ownerOnly: true });
}

export function listMcpServers(): McpServerEntry[] {
  return listOf(loadRuntime().mcpServers);
}

/** A copy without the keys of search sources and agents, for the API. */
export function maskRuntime(config: RuntimeConfig): RuntimeConfig {
  const masked = structuredClone(config);
  const { webSearch, agents } = masked;
  if (webSearch) {
    mask(webSearch, 'apiKey');
    for (const source of listOf(webSearch.sources)) mask(source, 'apiKey', 'authValue');
  }
  for (const agent of listOf(agents)) mask(agent, 'llmApiKey');
  return masked;
}

/** A list of the settings file, which may have been edited by hand. */
export function listOf<T>(value: T[] | null | undefined): T[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

function mask<T extends object>(record: T, ...names: (keyof T)[]): void {
  for (const name of names) if (record[name]) record[name] = MASK as T[keyof T];
}
