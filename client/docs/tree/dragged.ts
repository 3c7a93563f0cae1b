import { ref } from 'vue';
import type { DocEntry } from '../../../server/shared/records/docs.ts';
import { joinPath, nameOf } from './rows.ts';

export type Dragged = { type: 'doc'; doc: DocEntry } | { type: 'folder'; path: string };

/** What the user drags within the tree. */
export const dragged = ref<Dragged | null>(null);

export function startDrag(event: DragEvent, what: Dragged): void {
  const [type, value] = what.type === 'doc' ? ['text/vnx-doc', what.doc.id] : ['text/vnx-folder', what.path];
  event.dataTransfer?.setData(type, value);
  if (event.dataTransfer) event.dataTransfer.effectAllowed = 'move';
  dragged.value = what;
}

/** The new path of what is dropped on a folder, the top being ''; null where it can't go or already is. */
export function pathAfterDrop(what: Dragged | null, target: string): string | null {
  if (!what) return null;
  if (what.type === 'doc') return what.doc.folder === target ? null : target;
  if (target === what.path || target.startsWith(`${what.path}/`)) return null;
  return joinPath(target, nameOf(what.path));
}
