import type { SavedPolicy } from '../../shared/api/map.ts';

/** What the user has left without saving it, by node, and what it was made of. */
export const unsaved = new Map<string, { base: SavedPolicy[]; mine: SavedPolicy[] }>();

export function takeUnsaved(nodeId = '') {
  const edits = unsaved.get(nodeId);
  unsaved.delete(nodeId);
  return edits;
}
