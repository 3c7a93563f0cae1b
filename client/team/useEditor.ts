import { type Ref, reactive, ref, watch } from 'vue';
import { useI18n } from 'vue-i18n';
import type { PersonaText } from '../../server/shared/records/runtime.ts';
import { askToConfirm } from '../shared/dialogs/index.ts';
import { mergeTexts } from '../shared/editing/mergeTexts.ts';
import { guardSaving } from '../shared/editing/unsavedChanges.ts';
import { distinctName } from '../shared/names/agents.ts';
import { useToast } from '../shared/toast.ts';

interface Kind<Item, Form> {
  /** Null while nobody knows what is in the list. */
  items: () => Item[] | null;
  /** Makes the form for an item, or for a new one. */
  toForm: (item?: Item) => Form;
  /** Puts the form in order, and answers the first rule that it breaks as a key of `team.toast`. */
  check: (form: Form) => string | undefined;
  create: (form: Form) => Promise<unknown>;
  /** Saves what differs from the form as it was before the user changed it. */
  update: (id: string, form: Form, before: Form) => Promise<unknown>;
  remove: (id: string) => Promise<unknown>;
  /** Names the triggers that are deleted along with it. */
  triggersOf?: (id: string) => Promise<string[]>;
  /** Keys of `team.toast`. */
  texts: { saved: string; confirmDelete: string; deleted: string };
}

type Version = 'base' | 'mine' | 'theirs';

/** One list of the screen with its editor, which holds an item of the list, a new one, or nothing. */
export function useEditor<Item extends { id: string; name?: PersonaText }, Form extends object>(
  kind: Kind<Item, Form>,
) {
  const { t } = useI18n();
  const { toast } = useToast();
  const isOpen = ref(false);
  /** The item that is edited; none while a new one is made. */
  const id = ref<string>();
  const form = ref(kind.toForm()) as Ref<Form>;
  /** What of the form the user has not written: fields that they leave alone follow the list. */
  let before = form.value;
  /** The edited item as it was last listed. */
  let listed = form.value;

  function hold(item?: Item): void {
    form.value = kind.toForm(item);
    before = kind.toForm(item);
    listed = before;
    id.value = item?.id;
  }

  const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  const hasChanges = () => isOpen.value && !isSame(form.value, before);
  const { isSaving, save, mayLeave } = guardSaving({
    hasChanges,
    check() {
      const problem = kind.check(form.value);
      if (problem) toast.error(t(`team.toast.${problem}`));
      return !problem;
    },
    save: store,
    discard: close,
  });

  async function open(item?: Item): Promise<void> {
    if (item && item.id === id.value) return;
    if (!(await mayLeave())) return;
    hold(item);
    isOpen.value = true;
  }

  function close(): void {
    hold();
    isOpen.value = false;
  }

  /** Answers whether the item is saved. */
  async function store(): Promise<boolean> {
    const saved = form.value;
    try {
      await (id.value ? kind.update(id.value, withNews(saved), before) : kind.create(saved));
    } catch (error) {
      toast.error(t('team.toast.saveFailed', { msg: (error as Error).message }));
      return false;
    }
    // The user may have opened something else meanwhile.
    if (form.value === saved) close();
    toast.success(t(`team.toast.${kind.texts.saved}`));
    return true;
  }

  /** Agents write in their own texts while the user does. */
  function withNews(saved: Form): Form {
    const merged = Object.entries(saved).map(([name, mine]) => {
      const [base, theirs] = [before, listed].map(form => form[name as keyof Form]);
      const areTexts = [mine, base, theirs].every(value => typeof value === 'string');
      return [name, areTexts ? mergeTexts({ base, mine, theirs } as Record<Version, string>).text : mine];
    });
    return Object.fromEntries(merged);
  }

  function takeNews(item: Item): void {
    listed = kind.toForm(item);
    for (const name of Object.keys(listed) as (keyof Form)[]) {
      if (!isSame(form.value[name], before[name]) || isSame(before[name], listed[name])) continue;
      form.value[name] = listed[name];
      before = { ...before, [name]: listed[name] };
    }
  }

  let isAsking = false;
  async function remove(item: Item): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    const title = t(`team.toast.${kind.texts.confirmDelete}`);
    try {
      const ending = (await kind.triggersOf?.(item.id)) ?? [];
      const parts = [
        distinctName(kind.items() ?? [], item),
        t('team.toast.chatCloses'),
        ending.length > 0 && [t('team.toast.triggersEnd'), ...ending.map(name => `· ${name}`)].join('\n'),
      ];
      const text = parts.filter(Boolean).join('\n\n');
      if (!(await askToConfirm({ title, text, danger: true }))) return;
      await kind.remove(item.id);
    } catch (error) {
      toast.error(t('team.toast.deleteFailed', { msg: (error as Error).message }));
      return;
    } finally {
      isAsking = false;
    }
    if (id.value === item.id) close();
    toast.success(t(`team.toast.${kind.texts.deleted}`));
  }

  // What others have deleted is closed, unless the user has written in it.
  watch(kind.items, items => {
    if (!id.value || !items) return;
    const item = items.find(item => item.id === id.value);
    if (item) takeNews(item);
    else if (!hasChanges()) {
      close();
      toast.success(t(`team.toast.${kind.texts.deleted}`));
    }
  });

  return reactive({ isOpen, id, form, isSaving, open, close, save, remove });
}
