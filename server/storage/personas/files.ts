import {
  appendFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  unlinkSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { DATA_DIR, SERVER_DIR } from '../../config.ts';
import { isNoSuchFile } from '../../shared/isNoSuchFile.ts';
import type { AgentPersona } from '../../shared/records/runtime.ts';
import { onceFree } from '../../shared/rename.ts';
import { canNameAgent } from '../../shared/rules/agentId.ts';
import { replaceFile } from '../jsonFile.ts';
import { followLinks } from '../places.ts';
import { formatPersona, parsePersona, type StoredAgent } from './format.ts';

export const AGENTS_DIR = join(DATA_DIR, 'agents');
export const BUILT_IN_AGENTS_DIR = join(SERVER_DIR, 'routes', 'default-agents');
/** The file names, one a line, of the built-in agents that the user has deleted. */
export const DELETED_BUILT_INS_FILE = join(AGENTS_DIR, '.deleted-defaults');

/** The ids and names, an agent a line, of those deleted: another one would inherit what they have left behind. */
const USED_IDS_FILE = join(AGENTS_DIR, '.used-ids');

/** The persona file of an agent; null when the id can't name a file in the agents' folder. */
export function personaFile(agentId: string): string | null {
  return canNameAgent(agentId) ? join(AGENTS_DIR, `${agentId}.md`) : null;
}

/** Every agent that has a persona file, readable or not. */
export function agentIds(): string[] {
  if (!existsSync(AGENTS_DIR)) return [];
  return readdirSync(AGENTS_DIR)
    .filter(name => name.endsWith('.md'))
    .map(name => name.slice(0, -'.md'.length));
}

/** What no new agent may be called. */
export function usedAgentIds(): string[] {
  return [...agentIds(), ...readDeleted().map(([id]) => id!)];
}

/** Whether a new agent can't have an id: on many disks, `Writer` and `writer` would be one file. */
export const isUsedAgentId = (id: string): boolean =>
  usedAgentIds().some(used => used.toLowerCase() === id.toLowerCase());

/** What deleted agents were called, by id: what they have said and done is still there. */
export const formerAgentNames = (): Record<string, string> =>
  Object.fromEntries(readDeleted().flatMap(([id, name]) => (id && name ? [[id, name]] : [])));

/** Those whose file the user hasn't put back since. */
export function deletedAgentIds(): string[] {
  const there = new Set(agentIds());
  return readDeleted().flatMap(([id]) => (id && !there.has(id) ? id : []));
}

const readDeleted = (): string[][] =>
  existsSync(USED_IDS_FILE)
    ? readFileSync(USED_IDS_FILE, 'utf8')
        .split('\n')
        .map(line => line.split('\t'))
    : [];

/** What the file of the agent with this bare id says; null when there is no such agent. */
export function readAgentMd(agentId: string): string | null {
  const file = personaFile(agentId);
  try {
    return file && isCalledSo(file) ? onceFree(() => readFileSync(file, 'utf8')) : null;
  } catch {
    return null;
  }
}

/** The agent as its file describes it now. */
export function parseAgentMd(agentId: string): AgentPersona | null {
  const text = readAgentMd(agentId);
  return text === null ? null : parsePersona(text);
}

/** What people call an agent, also one that was deleted. */
export const agentName = (agentId: string): string =>
  String(parseAgentMd(agentId)?.name || formerAgentNames()[agentId] || agentId);

/** Whether a file is there under this very name: many disks find it by others, too, which would be further agents. */
function isCalledSo(file: string): boolean {
  if (!existsSync(file)) return false;
  const [name, stored] = [file, followLinks(file)].map(path => basename(path).normalize('NFC'));
  return name === stored || lstatSync(file).isSymbolicLink();
}

/** Writes the agent's persona file whole. */
export function writeAgentMd(agent: StoredAgent): void {
  const file = personaFile(agent.id);
  if (!file) throw new Error(`"${agent.id}" names no agent`);
  mkdirSync(AGENTS_DIR, { recursive: true });
  replaceFile(file, formatPersona(agent), { ownerOnly: true });
}

/** An id without a file is deleted already; a file that can't be removed is an error. */
export function deletePersonaFile(id: string): void {
  const file = personaFile(id);
  if (!file || !isCalledSo(file)) return;
  const name = String(parseAgentMd(id)?.name ?? '').replace(/\s+/g, ' ');
  appendFileSync(USED_IDS_FILE, `${id}\t${name}\n`);
  try {
    onceFree(() => unlinkSync(file));
  } catch (error) {
    if (!isNoSuchFile(error)) throw error;
  }
  if (!existsSync(join(BUILT_IN_AGENTS_DIR, `${id}.md`))) return;
  try {
    appendFileSync(DELETED_BUILT_INS_FILE, `${id}.md\n`);
  } catch (error) {
    console.warn(`[Config] ${id} will be back after the next start:`, (error as Error).message);
  }
}
