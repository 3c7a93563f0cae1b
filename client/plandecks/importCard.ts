import type { Plandeck } from '../../server/shared/records/plandecks.ts';
import { RequestError } from '../shared/api/index.ts';
import { askToConfirm } from '../shared/dialogs/index.ts';
import { translate as t } from '../shared/i18n.ts';
import { usePlandecksStore } from '../shared/stores/plandecks.ts';
import { useToast } from '../shared/toast.ts';
import { explainFault, explainGaps } from './faults.ts';

/** Makes a card of a Markdown file. Answers nothing when there is none; the user knows why. */
export async function importCard(file: File): Promise<Plandeck | undefined> {
  const { toast } = useToast();
  let markdown = '';
  try {
    markdown = await file.text();
    const card = await store(markdown);
    if (card) toast.success(t('plandeck.toast.importSuccess', { name: card.name }));
    return card;
  } catch (error) {
    const isIncomplete = codeOf(error) === 'VALIDATION_ERROR';
    const message = isIncomplete ? explainGaps(markdown) : explainFault(error as Error);
    toast.error(t('plandeck.toast.importFailed', { message }));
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
