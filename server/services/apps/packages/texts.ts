import type { McpServerEntry } from '../../../shared/records/runtime.ts';
import { readAgentMd } from '../../../storage/personas/index.ts';
import { getPlandeckMd } from '../../../storage/plandecks/index.ts';
import { listMcpServers } from '../../../storage/settings/index.ts';
import { credentialKeys } from '../authoring/credentials.ts';
import { getAppInputs } from '../manifest/index.ts';
import type { LabelledText } from './findSecrets.ts';
import { withoutNotes } from './notes.ts';
import { withoutModel } from './personas.ts';
import type { AppReferences } from './references.ts';

/** The texts by which agents work for the app. */
export function instructionsOf({ steps, copies, agentIds, plandeckIds }: AppReferences): LabelledText[] {
  const allSteps = [...steps, ...copies.flatMap(copy => copy.steps)];
  const texts = [
    ...plandeckIds.map(id => ({ label: `plandeck:${id}`, text: getPlandeckMd(id) })),
    ...allSteps.map(({ id, title, description }) => ({ label: `step:${title || id}`, text: description })),
    ...agentIds.map(id => ({ label: `agent:${id}`, text: readPersona(id) })),
  ];
  return texts.filter((entry): entry is LabelledText => Boolean(entry.text));
}

/** What else of the app may hold a key. Those that its programs use never leave this computer. */
export function recordsOf({ job, copies, crew }: AppReferences): LabelledText[] {
  const texts = [
    { label: 'app', text: job.description },
    ...copies.map(copy => ({ label: `workflow:${copy.alias}`, text: copy.job.description })),
    ...getAppInputs(job)
      .filter(({ key }) => !credentialKeys(job.appMeta).has(key))
      .map(({ key, default: value }) => ({
        label: `input:${key}`,
        text: value === undefined || value === null ? '' : `${key}: ${value}`,
      })),
    { label: `crew:${crew?.name}`, text: crew && lines(crew) },
    ...listMcpServers().map(server => ({ label: `mcp:${server.name}`, text: lines(startOf(server)) })),
  ];
  return texts.filter((entry): entry is LabelledText => Boolean(entry.text));
}

/** What is taken out of variables and headers in any case isn't looked at. */
const startOf = ({ url, command, args }: McpServerEntry) => ({ url, command, args });

/** Everything that is written in a record, a line each. */
const lines = (record: object): string => JSON.stringify(record, null, 1);

/** The file of an agent as others may know it; null when there is none. */
export function readPersona(id: string): string | null {
  const persona = readOwnPersona(id);
  return persona && withoutNotes(persona);
}

/** The same with what the agent has noted of its user. */
export function readOwnPersona(id: string): string | null {
  const text = readAgentMd(id);
  return text && withoutModel(text);
}

/** Whether a text names something, and not only a longer word in which the name stands. */
export function mentions(text: string, name: string): boolean {
  if (!name) return false;
  const isPart = (character: string | undefined) => character !== undefined && /[A-Za-z0-9-]/.test(character);
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    if (!isPart(text[at - 1]) && !isPart(text[at + name.length])) return true;
  }
  return false;
}
