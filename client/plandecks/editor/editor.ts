import { reactive, ref, watch } from 'vue';
import type { Plandeck } from '../../../server/shared/records/plandecks.ts';
import { api } from '../../shared/api/index.ts';
import { askToConfirm } from '../../shared/dialogs/index.ts';
import { guardSaving } from '../../shared/editing/unsavedChanges.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { usePlandecksStore } from '../../shared/stores/plandecks.ts';
import { useToast } from '../../shared/toast.ts';
import type { OpenCard } from '../card/openCard.ts';
import { addEverything } from './additions.ts';
import { faultOfAgent } from './check.ts';
import { type CardDraft, changedFields, draftOfCard } from './draft.ts';
import { mergeMarkdown } from './mergeMarkdown.ts';

/** What the user makes of a card, beside how it was. */
type Edit =
  { mode: 'form'; draft: CardDraft; before: CardDraft } | { mode: 'markdown'; draft: string; before: string };

export type CardEditor = ReturnType<typeof useCardEditor>;

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

/** Changes the open card, in a form or as Markdown. */
export function useCardEditor(open: OpenCard) {
  const board = useBoardStore();
  const cards = usePlandecksStore();
  const { toast } = useToast();
  /** Null while the card is only looked at. */
  const edit = ref<Edit | null>(null);

  const hasChanges = () => !isSame(edit.value?.draft, edit.value?.before);
  const formDraft = (card: Plandeck) => draftOfCard(card, board.agents);

  function editForm(): void {
    if (open.card) edit.value = { mode: 'form', draft: formDraft(open.card), before: formDraft(open.card) };
  }

  /** Unless the user has typed on, or left, while the text was read. */
  async function editMarkdown(): Promise<void> {
    const stateOf = () => JSON.stringify([open.turn, edit.value]);
    const before = stateOf();
    const { markdown = '' } = await api.getPlandeckMd(open.id!);
    if (stateOf() === before) edit.value = { mode: 'markdown', draft: markdown, before: markdown };
  }

  /** The two ways don't know each other's changes. */
  async function switchTo(mode: Edit['mode']): Promise<void> {
    if (mode === edit.value?.mode) return;
    const text = t(`plandeck.confirm.${mode === 'form' ? 'switchToForm' : 'switchToMd'}`);
    if (hasChanges() && !(await askToConfirm({ title: t('common.unsaved.title'), text }))) return;
    await (mode === 'form' ? editForm() : editMarkdown());
  }

  function end(): void {
    edit.value = null;
    if (open.isGone) open.close();
  }
  watch(() => open.turn, end);

  /** False when it could not be saved; the user has heard why. */
  async function store(): Promise<boolean> {
    const saved = edit.value;
    if (!saved) return true;
    const draft = JSON.stringify(saved.draft);
    const failure = await write(open.card!, saved).then(
      () => '',
      (error: Error) => error.message,
    );
    await open.refresh();
    const message = open.isGone ? t('plandeck.toast.gone') : failure;
    if (message) {
      toast.error(t('plandeck.toast.saveFailed', { message }));
      return false;
    }
    // The user may have typed on meanwhile.
    if (JSON.stringify(saved.draft) === draft) end();
    toast.success(t('plandeck.toast.saveSuccess'));
    return true;
  }

  async function write(card: Plandeck, saved: Edit): Promise<void> {
    if (saved.mode === 'markdown') {
      const { markdown = '' } = await api.getPlandeckMd(card.id);
      await cards.updatePlandeckMd(card.id, mergeMarkdown(saved.before, saved.draft, markdown));
      return;
    }
    const changes = changedFields(saved.draft, saved.before, card);
    // Every change writes the Markdown anew, which somebody may have laid out by hand.
    if (Object.keys(changes).length > 0) await cards.updatePlandeck(card.id, changes);
  }

  function check(): boolean {
    if (edit.value?.mode !== 'form') return true;
    addEverything(edit.value.draft);
    const fault = faultOfAgent(edit.value.draft.agent);
    if (fault) toast.error(fault);
    return !fault;
  }

  const saving = guardSaving({ hasChanges, check, save: store });
  watch(
    () => open.card,
    card => {
      if (!card || !edit.value || saving.isSaving.value) return;
      if (edit.value.mode === 'form') takeOver(edit.value, formDraft(card));
      else if (!hasChanges()) void editMarkdown();
    },
  );

  return reactive({ edit, hasChanges, editForm, switchTo, end, ...saving });
}

/** What others have changed arrives in the fields that the user has left alone. */
function takeOver({ draft, before }: Edit & { mode: 'form' }, now: CardDraft): void {
  for (const name of Object.keys(now) as (keyof CardDraft)[]) {
    if (isSame(draft[name], before[name])) Object.assign(draft, { [name]: now[name] });
  }
  Object.assign(before, structuredClone(now));
}
