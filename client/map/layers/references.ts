/*
 * Builds what the card of a reference says: its name, whether it is missing, and how many policies
 * use it. The name is the alias, else the listed name, else the translated word for its kind.
 */
import type { KnowledgePolicy, MapDataRef } from '../../../server/shared/records/map.ts';
import { translate as t } from '../../shared/i18n.ts';
import { listedName, type RefNames } from '../useRefNames.ts';
import { policyCounts } from './policyCounts.ts';

interface RefContext {
  refNames: RefNames;
  /** The kinds whose names couldn't be read. */
  refNameErrors: Partial<Record<MapDataRef['kind'], boolean>>;
  policies: KnowledgePolicy[];
}

/** What the card of a reference says. */
export function describeRef(ref: MapDataRef, { refNames, refNameErrors, policies }: RefContext) {
  // An alias doesn't hide a loss: without a listed name the reference is missing, unless the names
  // of its kind couldn't be read.
  const listed = listedName(ref, refNames);
  return {
    ref,
    name: ref.alias || listed || t(`table.assetType.${ref.kind}`),
    missing: !refNameErrors[ref.kind] && !listed,
    usage: policyCounts(policies, ({ dataRefId }) => dataRefId === ref.id),
  };
}
