/*
 * Decides which crew an imported app works with: one of the same content that is here, the renewed
 * one that the app brought before, or a new entry. It stores nothing itself but returns the
 * changed list and notes in `ids` what has come. The agents must be installed first, since the
 * crew is compared with their ids of here already filled in.
 */
import { isRecord } from '../../../../shared/isRecord.ts';
import type { CrewDefinition } from '../../../../shared/records/runtime.ts';
import { listOf } from '../../../../storage/settings/index.ts';
import { revisionOf } from '../../disk/revision.ts';
import type { InstalledIds } from './definitions.ts';
import type { AppPackage } from './package.ts';
import { findSame, idForCopy } from './sameContent.ts';

export interface InstalledCrew {
  crewId: string | null;
  /** The one that has come, unless it was here. */
  newCrew: CrewDefinition | null;
  /**
   * True only if `newCrew` has taken over the id and the place of an earlier one.
   */
  isCrewRenewed: boolean;
}

/** Adds the crew of a package to those of here, or puts it in the place of the one that the app has brought before. */
export function installCrew(
  source: AppPackage,
  crews: CrewDefinition[],
  ids: InstalledIds,
): InstalledCrew & { crews: CrewDefinition[] } {
  const crew = readCrew(source, ids);
  if (!crew) return { crews, crewId: null, newCrew: null, isCrewRenewed: false };
  const revision = revisionWithoutId(crew);
  const revisionHere = (id: string) => {
    const known = crews.find(other => other.id === id);
    return known ? revisionWithoutId(known) : null;
  };
  const isSame = (id: string) => revisionHere(id) === revision;
  const here = findSame(crew.id, { ids: crews.map(({ id }) => id), isSame });
  if (here) return { crews, crewId: here, newCrew: null, isCrewRenewed: false };
  // A crew that was edited here since it came has another revision, so it is left alone and the
  // packed one is added beside it.
  const outdated = ids.unchanged('crew', crew.id, (id, known) => revisionHere(id) === known);
  // Say the package brings `c1`: it stays `c1` if that is free, and gets an id from `idForCopy` if
  // another crew has it.
  const id = outdated ?? (revisionHere(crew.id) ? idForCopy(crew.id) : crew.id);
  ids.came.push({ kind: 'crew', packedId: crew.id, id, revision });
  const newCrew = { ...crew, id };
  const all = outdated ? crews.map(other => (other.id === id ? newCrew : other)) : [...crews, newCrew];
  return { crews: all, crewId: id, newCrew, isCrewRenewed: outdated !== null };
}

/**
 * All crews get the same id for this, so two that differ only in their id count as equal.
 */
const revisionWithoutId = (crew: CrewDefinition): string => revisionOf({ ...crew, id: '' });

/** One that only a workflow of the app has named is nobody's. */
export function readCrew(source: AppPackage, ids: InstalledIds): CrewDefinition | null {
  const crew = source.job.crewId ? (source.read('crew.json') as CrewDefinition | null) : null;
  if (!isRecord(crew) || typeof crew.id !== 'string') return null;
  // `ids.agent` gives null for an empty reference, which then stays as it is.
  const agent = (id: string) => ids.agent(id) ?? id;
  const { managerAgentId, memberSpeakModes } = crew;
  return {
    ...crew,
    agentIds: listOfTexts(crew.agentIds).map(agent),
    tasks: listOf(crew.tasks).map(task => ({ ...task, agentId: task.agentId && agent(task.agentId) })),
    ...(managerAgentId && { managerAgentId: agent(managerAgentId) }),
    ...(isRecord(memberSpeakModes) && {
      memberSpeakModes: Object.fromEntries(
        Object.entries(memberSpeakModes).map(([id, mode]) => [agent(id), mode]),
      ) as CrewDefinition['memberSpeakModes'],
    }),
  };
}

/**
 * What is no list becomes an empty one, and `['a', 1]` becomes `['a']`.
 */
const listOfTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(item => typeof item === 'string') : [];
