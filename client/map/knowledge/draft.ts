/*
 * Turns saved knowledge policies into an editable draft and back; a query that isn't there is null
 * when saved and an empty string in the draft.
 */
import type { KnowledgeMode } from '../../../server/shared/records/map.ts';
import type { SavedPolicy } from '../../shared/api/map.ts';

export const MAX_QUERY_LENGTH = 500;

/** A policy while the user edits it. */
export interface DraftPolicy {
  dataRefId: string;
  mode: KnowledgeMode;
  query: string;
}

export const toDraft = (policies: SavedPolicy[]): DraftPolicy[] =>
  policies.map(({ dataRefId, mode, query }) => ({
    dataRefId,
    mode: mode === 'on_demand' ? 'on_demand' : 'required',
    query: query ?? '',
  }));

export const withoutBlanks = (draft: DraftPolicy[]): DraftPolicy[] =>
  draft.map(policy => ({ ...policy, query: policy.query.trim() }));

/**
 * Only '' becomes null here, so '  ' would be kept if withoutBlanks had not run first.
 */
export const toSaved = (draft: DraftPolicy[]): SavedPolicy[] =>
  draft.map(policy => ({ ...policy, query: policy.query || null }));

/**
 * The saved side goes through toDraft too, so null and '' count as equal, while a different order
 * counts as a change.
 */
export const isChanged = (draft: DraftPolicy[], policies: SavedPolicy[]): boolean =>
  JSON.stringify(draft) !== JSON.stringify(toDraft(policies));
