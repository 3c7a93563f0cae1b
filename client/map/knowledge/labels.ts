import type { MapDataRef } from '../../../server/shared/records/map.ts';
import { translate as t } from '../../shared/i18n.ts';

/** What a reference is called; one that nobody has named by its kind and id. */
export const labelOf = (ref: MapDataRef, name?: string): string =>
  ref.alias || name || `${kindOf(ref)} · ${ref.ref_id}`;

export const kindOf = (ref: MapDataRef): string => t(`table.assetType.${ref.kind}`);
