/*
 * Keeps the selection and the edits for the column of blocks in the container's draft page. The
 * selection is held as a block's id, and position and current block are derived from it, so they
 * follow when blocks are reordered. Edits splice the draft's own list, and without a column they
 * do nothing.
 */
import { computed, reactive, ref } from 'vue';
import { translate as t } from '../../shared/i18n.ts';
import { columnOf, type HostType, isHostType, moveBlock, newBlock, TYPE_TEXTS } from './page.ts';
import type { Container } from './useContainer.ts';

/** The blocks of a page that can be changed on the canvas, and the one whose settings are shown. */
export function useBlocks(container: Container, onSelect: () => void) {
  const selected = ref('');
  const page = computed(() => container.draft!.page);
  const list = computed(() => columnOf(page.value));
  // -1 when no block has the selected id; `current` is then undefined.
  const at = computed(() => list.value?.findIndex(({ id }) => id === selected.value) ?? -1);

  function select(id: string): void {
    if (!list.value?.some(block => block.id === id)) return;
    selected.value = id;
    onSelect();
  }

  function add(type: HostType, index = list.value?.length ?? 0): void {
    if (!list.value || !Number.isInteger(index)) return;
    const hasWorkflow = container.workflows.length > 0;
    const block = newBlock(page.value, type, { hasWorkflow, fieldLabel: t('apps.editor.defaultFieldLabel') });
    // A negative index would count from the end: -1 becomes 0 here, where splice alone would
    // insert before the last block.
    list.value.splice(Math.max(0, index), 0, block);
    // Only after the splice, since select ignores ids that aren't in the list.
    select(block.id);
  }

  function move(from: number, to: number): void {
    // Read before the move, after which another block may stand at `from`.
    const id = list.value?.[from]?.id;
    if (id && moveBlock(list.value!, from, to)) selected.value = id;
  }

  return reactive({
    selected,
    list,
    at,
    current: computed(() => list.value?.[at.value]),
    boards: computed(() => list.value?.filter(({ type }) => type === 'WorkflowBoard') ?? []),
    select,
    add,
    move,
    remove: () => void list.value?.splice(at.value, 1),
  });
}

/** What users call a block, or another part of a page. */
export const typeLabel = (type: string): string =>
  isHostType(type) ? t(`apps.editor.${TYPE_TEXTS[type]}`) : type;
