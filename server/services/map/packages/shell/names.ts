/*
 * Finds a readable name for a mount or a data ref. An alias wins, then the name of the thing
 * itself, then a fixed fallback. Empty strings count as no name because the choice is made with
 * ||.
 */
import { titleForUsers } from '../../../../models/appWorkflows.ts';
import { getHook } from '../../../../models/hooks.ts';
import { getLibraryRow } from '../../../../models/libraries.ts';
import type { MapDataRef, MapMount } from '../../../../shared/records/map.ts';
import { parseAgentMd } from '../../../../storage/personas/index.ts';
import { getDocumentTitle } from '../../../knowledge/index.ts';

/** What the user calls what works at a node. */
export function nameOfMount({ alias, item_type: type, item_id: id }: MapMount): string {
  return alias || itemName(type, id) || type;
}

function itemName(type: MapMount['item_type'], id: string): string | undefined {
  // An agent that can't be read gives an empty string, so nameOfMount falls back to the type.
  if (type === 'agent') return String(parseAgentMd(id)?.name ?? '');
  return type === 'hook' ? getHook(id)?.description : titleForUsers(id);
}

export function nameOfDataRef({ alias, kind, ref_id: id }: MapDataRef): string {
  if (alias) return alias;
  return kind === 'library' ? getLibraryRow(id)?.name || '资料图谱' : getDocumentTitle(id) || '知识库文档';
}
