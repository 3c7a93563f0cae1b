import { type Ref, reactive, ref, watch } from 'vue';
import { useI18n } from 'vue-i18n';
import type { PersonaText } from '../../server/shared/records/runtime.ts';
import { askToConfirm } from '../shared/dialogs/index.ts';
import { useToast } from '../shared/toast.ts';

interface Kind<Item, Form> {
  /** Null while nobody knows what is in the list. */
  items: () => Item[] | null;
  /** Makes the form for an item, or for a new one. */
  toForm: (item?: Item) => Form;
  /** Puts the form in order, and answers the first rule that it breaks as a key of `team.toast`. */
  check: (form: Form) => string | undefined;
  create: (form: Form) => Promise<unknown>;
  update: (id: string, form: Form) => Promise<unknown>;
  remove: (id: string) => Promise<unknown>;
  /** Keys of `team.toast`. */
  texts: { saved: string; confirmDelete: string; deleted: string };
}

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
  /** The edited item as it was last listed. */
  let known: Item | undefined;

  function hold(item?: Item): void {
    form.value = kind.toForm(item);
    id.value = item?.id;
    known = item;
  }

  function open(item?: Item): void {
    hold(item);
    isOpen.value = true;
  }

  function close(): void {
    hold();
    isOpen.value = false;
  }

  async function save(): Promise<void> {
    const saved = form.value;
    const problem = kind.check(saved);
    if (problem) {
      toast.error(t(`team.toast.${problem}`));
      return;
    }
    try {
      await (id.value ? kind.update(id.value, saved) : kind.create(saved));
    } catch (error) {
      toast.error(t('team.toast.saveFailed', { msg: (error as Error).message }));
      return;
    }
    // The user may have opened something else meanwhile.
    if (form.value === saved) close();
    toast.success(t(`team.toast.${kind.texts.saved}`));
  }

  async function remove(item: Item): Promise<void> {
    const title = t(`team.toast.${kind.texts.confirmDelete}`);
    if (!(await askToConfirm({ title, text: String(item.name ?? item.id), danger: true }))) return;
    try {
      await kind.remove(item.id);
    } catch (error) {
      toast.error(t('team.toast.deleteFailed', { msg: (error as Error).message }));
      return;
    }
    if (id.value === item.id) close();
    toast.success(t(`team.toast.${kind.texts.deleted}`));
  }

  // What others have deleted is closed, unless the user has written in it.
  watch(kind.items, items => {
    if (!id.value || !items) return;
    const item = items.find(item => item.id === id.value);
    if (item) known = item;
    else if (JSON.stringify(form.value) === JSON.stringify(kind.toForm(known))) {
      close();
      toast.success(t(`team.toast.${kind.texts.deleted}`));
    }
  });

  return reactive({ isOpen, id, form, open, close, save, remove });
}
