import type { Plandeck } from '../../server/shared/records/plandecks.ts';
import { RequestError } from '../shared/api/index.ts';
import { askToConfirm } from '../shared/dialogs/index.ts';
import { translate as t } from '../shared/i18n.ts';
import { usePlandecksStore } from '../shared/stores/plandecks.ts';
import { useToast } from '../shared/toast.ts';

/** Makes a card of a Markdown file. Answers nothing when there is none; the user knows why. */
export async function importCard(file: File): Promise<Plandeck | undefined> {
  const { toast } = useToast();
  try {
    const card = await store(await file.text());
    if (card) toast.success(t('plandeck.toast.importSuccess', { name: card.name }));
    return card;
  } catch (error) {
    const { message } = error as Error;
    // The backend has listed what the text lacks.
    const isExplained = codeOf(error) === 'VALIDATION_ERROR';
    toast.error(isExplained ? message : t('plandeck.toast.importFailed', { message }));
  }
}

async function store(markdown: string, replace = false): Promise<Plandeck | undefined> {
  try {
    return await usePlandecksStore().importPlandeck(markdown, replace);
  } catch (error) {
    if (codeOf(error) !== 'ID_EXISTS') throw error;
    const id = (error as RequestError).data.existingId;
    const title = t('plandeck.confirm.replaceExists', { id });
    const mayReplace = await askToConfirm({ title, confirm: t('common.confirm'), danger: true });
    return mayReplace ? store(markdown, true) : undefined;
  }
}

const codeOf = (error: unknown): unknown => error instanceof RequestError && error.data?.code;
