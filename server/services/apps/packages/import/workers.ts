/*
 * Works out which agents a package needs, for the preview of its import. The workflows with their
 * cards, the crew and the interface give raw references, which may be ids, names, empty strings or
 * values of another type. workersOf then drops what isn't a usable string, turns names into ids
 * where it can, and lists an agent once, however often it is referred to.
 */
import { isRecord } from '../../../../shared/isRecord.ts';
import type { ImportPreview } from '../../../../shared/records/appPackages.ts';
import type { CrewDefinition } from '../../../../shared/records/runtime.ts';
import { bare } from '../../../../shared/rules/agentId.ts';
import { parsePlandeckMd } from '../../../../shared/rules/plandeckMarkdown/index.ts';
import { getPlandeck } from '../../../../storage/plandecks/index.ts';
import { listOf, loadRuntime } from '../../../../storage/settings/index.ts';
import { listAgents } from '../../../agents/index.ts';
import { agentsOfPage } from '../pageAgents.ts';
import { lineOf } from '../personas.ts';
import { readCrew } from './crew.ts';
import { InstalledIds } from './definitions.ts';
import type { AppPackage } from './package.ts';

/**
 * All agents that will work for the app, or with whom its page speaks: those that come with it, and those of here that it
 * only names.
 */
export function workersOf(source: AppPackage): ImportPreview['workers'] {
  const packed = new Map(source.texts('agents').map(([id, text]) => [id, lineOf(text, 'name') || id]));
  const local = new Map(listAgents().map(({ id, name }) => [id, String(name ?? id)]));
  // Reversed because a later entry overwrites an earlier one, and the first agent of a name shall
  // win: with a → Ann and b → Ann, the order b, a ends at Ann → a.
  const named = new Map([...local].toReversed().map(([id, name]) => [name, id]));
  const references = [...agentsOfWork(source), ...crewOf(source), ...agentsOfInterface(source)];
  // An id, packed or local, counts before a name. What fits neither stays as it is, so that the
  // preview still shows it, with the id as its name.
  const ids = references
    .filter(reference => typeof reference === 'string' && reference !== '')
    .map(bare)
    .map(id => (packed.has(id) || local.has(id) ? id : (named.get(id) ?? id)));
  return [...new Set(ids)].map(id => ({ id, name: packed.get(id) ?? local.get(id) ?? id }));
}

function agentsOfWork(source: AppPackage): unknown[] {
  const cards = new Map<string, string | undefined>(
    source.texts('plandecks').map(([id, text]) => [id, parsePlandeckMd(text).agent]),
  );
  const agentOfCard = (card: string) => {
    // Asks `has` and not the value: a packed card without an agent stands here as undefined, and
    // must not be replaced by the agent of a local card with the same id.
    if (!cards.has(card)) cards.set(card, getPlandeck(card)?.agent);
    return cards.get(card);
  };
  const copies = (source.manifest.workflows ?? []).map(({ alias }) =>
    source.read('workflows', `${alias}.json`),
  );
  return [{ job: source.job, steps: source.steps }, ...copies]
    .filter(isRecord)
    .flatMap(({ job, steps }) => [job, ...(Array.isArray(steps) ? steps : [])])
    .filter(isRecord)
    .flatMap(({ agent, plandeckId }) => [
      agent,
      typeof plandeckId === 'string' && plandeckId !== '' && agentOfCard(plandeckId),
    ]);
}

/** The crew may also be one of here. */
function crewOf(source: AppPackage): unknown[] {
  const crew =
    readCrew(source, new InstalledIds()) ??
    listOf(loadRuntime().crews).find(({ id }) => id === source.job.crewId) ??
    ({} as CrewDefinition);
  const { agentIds = [], tasks = [], managerAgentId } = crew;
  return [managerAgentId, ...agentIds, ...tasks.map(({ agentId }) => agentId)];
}

function agentsOfInterface({ manifest: { ui, permissions }, path }: AppPackage): unknown[] {
  const asked = permissions?.agents;
  return [
    ...(ui?.type === 'composed' ? agentsOfPage(path('ui')) : []),
    ...(Array.isArray(asked) ? asked : []),
  ];
}
