import type { KnowledgePolicy, MapDataRef } from '../../../server/shared/records/map.ts';
import { translate as t } from '../../shared/i18n.ts';
import { policyCounts } from './policyCounts.ts';

export interface RefContext {
  /** Titles of documents and names of libraries, by kind and id with a colon between. */
  refNames: Record<string, string>;
  /** The kinds whose names couldn't be read. */
  refNameErrors: Partial<Record<MapDataRef['kind'], boolean>>;
  policies: KnowledgePolicy[];
}

export const listedName = (ref: MapDataRef, refNames: RefContext['refNames']): string =>
  refNames[`${ref.kind}:${ref.ref_id}`] ?? '';

export const refName = (ref: MapDataRef, refNames: RefContext['refNames']): string =>
  ref.alias || listedName(ref, refNames) || t(`table.assetType.${ref.kind}`);

/** What the card of a reference says. */
export function describeRef(ref: MapDataRef, { refNames, refNameErrors, policies }: RefContext) {
  return {
    ref,
    name: refName(ref, refNames),
    missing: !refNameErrors[ref.kind] && !listedName(ref, refNames),
    usage: policyCounts(policies, ({ dataRefId }) => dataRefId === ref.id),
  };
}
