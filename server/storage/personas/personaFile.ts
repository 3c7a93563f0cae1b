import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_DIR, SERVER_DIR } from '../../config.ts';
import type { AgentPersona } from '../../shared/records/runtime.ts';
import { canNameAgent } from '../../shared/rules/agentId.ts';

export const AGENTS_DIR = join(DATA_DIR, 'agents');
export const BUILT_IN_AGENTS_DIR = join(SERVER_DIR, 'routes', 'default-agents');
/** The file names, one a line, of the built-in agents that the user has deleted. */
export const DELETED_BUILT_INS_FILE = join(AGENTS_DIR, '.deleted-defaults');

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

/** The agent with this bare id as its file describes it now; null when there is no such agent. */
export function parseAgentMd(agentId: string): AgentPersona | null {
  const file = personaFile(agentId);
  if (!file) return null;
  try {
    return parsePersona(readFileSync(file, 'utf8'));
  } catch {
    return null;
  }
}

/** The front matter looks like YAML but isn't: each line is one key, and its value is told by its shape. */
export function parsePersona(text: string): AgentPersona | null {
  const parts = /^---\n([\s\S]*?)\n---\n?([\s\S]*)$/.exec(text.replaceAll('\r\n', '\n'));
  if (!parts) return null;
  const [, frontMatter = '', body = ''] = parts;
  const values = frontMatter
    .split('\n')
    .map(line => /^(\w+): *(.*)$/.exec(line))
    .filter(pair => pair !== null)
    .map(([, key = '', value = '']) => [key, decode(key, value.trim())]);
  return { ...Object.fromEntries(values), ...parseBody(body) };
}

function decode(key: string, value: string): unknown {
  if (value === '' || value === "''" || value === 'null') return null;
  if (value === 'true' || value === 'false') return value === 'true';
  if (/^-?\d+$/.test(value) && Number.isSafeInteger(Number(value))) return Number(value);
  if (!value.startsWith('[')) return value;
  try {
    return JSON.parse(value.replaceAll("'", '"'));
  } catch {
    // A goal such as "[urgent] …" is a text; written back as an empty list it would be lost.
    return key === 'tools' ? [] : value;
  }
}

function parseBody(body: string): Pick<AgentPersona, 'backstory' | 'experience'> {
  const heading = /^# Experience[^\S\n]*$/m.exec(body);
  const backstory = heading ? body.slice(0, heading.index) : body;
  return {
    backstory: backstory.replace(/^# Backstory\s*/m, '').trim(),
    experience: heading ? body.slice(heading.index + heading[0].length).trim() : '',
  };
}
