/*
 * Fetches a card's Markdown, hands it to saveFile under the card's id and reports the outcome in a
 * toast. Errors end in that toast, so the caller's promise doesn't reject.
 */
import { api } from '../../shared/api/index.ts';
import { translate as t } from '../../shared/i18n.ts';
import { saveFile } from '../../shared/platform/saveFile.ts';
import { useToast } from '../../shared/toast.ts';

/** Gives the user the card's Markdown as a file. */
export async function exportCard(id: string): Promise<void> {
  const { toast } = useToast();
  try {
    const { markdown } = await api.getPlandeckMd(id);
    // An empty text counts as none, so no empty file is saved.
    if (!markdown) {
      toast.error(t('plandeck.toast.noMarkdown'));
      return;
    }
    saveFile(`${id}.md`, new Blob([markdown], { type: 'text/markdown;charset=utf-8' }));
    toast.success(t('plandeck.toast.exportSuccess'));
  } catch (error) {
    toast.error(t('plandeck.toast.exportFailed', { message: (error as Error).message }));
  }
}
