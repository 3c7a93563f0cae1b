import type { MapDataRef } from '../../../server/shared/records/map.ts';
import { translate as t } from '../../shared/i18n.ts';

/** A reference with the name that the list of documents or libraries has for it. */
export interface NamedRef extends MapDataRef {
  name: string;
  /** What it names has been deleted. */
  missing?: boolean;
}

/** What a reference is called; one that nobody has named by its kind and id. */
export const labelOf = (ref: MapDataRef, name?: string): string =>
  ref.alias || name || `${kindOf(ref)} · ${ref.ref_id}`;

export const kindOf = (ref: MapDataRef): string => t(`table.assetType.${ref.kind}`);
