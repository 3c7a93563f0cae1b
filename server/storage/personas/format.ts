import type { AgentPersona } from '../../shared/records/runtime.ts';
import { UNWRITTEN } from '../../shared/rules/unwritten.ts';

export type StoredAgent = AgentPersona & { id: string };

/** The keys of a persona file's front matter, in their order. */
const MD_FIELDS = [
  'id',
  'name',
  'role',
  'goal',
  'tools',
  'llm',
  'llmId',
  'llmUrl',
  'llmApiKey',
  'llmProvider',
  'department',
  'allowDelegation',
  'maxIter',
  'memory',
  'allowScriptExecution',
  'contextLength',
] satisfies (keyof AgentPersona)[];

/** The front matter looks like YAML but isn't: each line is one key, and its value is told by its shape. */
export function parsePersona(text: string): AgentPersona | null {
  const parts = /^\uFEFF?---\n([\s\S]*?)\n---\n?([\s\S]*)$/.exec(text.replaceAll('\r\n', '\n'));
  if (!parts) return null;
  const [, frontMatter = '', body = ''] = parts;
  const values = frontMatter
    .split('\n')
    .map(line => /^(\w+):([\s\S]*)$/.exec(line))
    .filter(pair => pair !== null)
    .map(([, key = '', value = '']) => [key, decode(key, value.trim())]);
  return { ...Object.fromEntries(values), ...parseBody(body) };
}

function decode(key: string, value: string): unknown {
  if (value === '' || value === "''" || value === 'null') return null;
  if (value === 'true' || value === 'false') return value === 'true';
  // An agent may be called "007".
  if (/^-?\d+$/.test(value) && String(Number(value)) === value) return Number(value);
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
    backstory: backstory
      .replace(/^# Backstory\s*/m, '')
      .replace(/^\\(?=\\*# Experience)/gm, '')
      .trim(),
    experience: heading ? body.slice(heading.index + heading[0].length).trim() : '',
  };
}

export function formatPersona(agent: StoredAgent): string {
  return [
    '---',
    ...MD_FIELDS.map(name => `${name}: ${encode(agent[name])}`),
    '---',
    '',
    '# Backstory',
    '',
    // The same line in a story, written so that it doesn't end the section.
    (agent.backstory || UNWRITTEN.backstory).replace(/^(?=\\*# Experience)/gm, '\\'),
    '',
    '# Experience',
    '',
    agent.experience || UNWRITTEN.experience,
    '',
  ]
    .join('\n')
    .replace(/\r\n?/g, '\n');
}

function encode(value: unknown): string {
  if (value === null || value === undefined) return 'null';
  if (Array.isArray(value)) return JSON.stringify(value);
  // Every value has one line, or it could pass for further keys.
  return (
    String(value)
      .replace(/[\r\n]+/g, ' ')
      .trim() || "''"
  );
}
