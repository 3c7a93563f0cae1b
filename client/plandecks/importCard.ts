/*
 * Turns a picked file into a stored card and tells the user how it went. The text goes to
 * placeMarkdown together with a callback, which asks the user before an existing card is replaced.
 * Success and failure both end in a toast, so a caller needs to look only at whether a card came
 * back.
 */
import type { PlandeckSummary } from '../../server/shared/records/plandecks.ts';
import { askToConfirm } from '../shared/dialogs/index.ts';
import { translate as t } from '../shared/i18n.ts';
import { placeMarkdown } from '../shared/placeCard.ts';
import { useToast } from '../shared/toast.ts';

/** Makes a card of a Markdown file. Answers nothing when there is none; the user knows why. */
export async function importCard(file: File) {
  const { toast } = useToast();
  try {
    // The await has to stay inside the try: a file that can't be read and a card that is refused
    // then both end in the toast below, and the function resolves to undefined instead of
    // rejecting.
    const card = await placeMarkdown(await file.text(), mayReplace);
    // Without a card there is nothing to announce, and the empty result is passed on as it is.
    if (card) toast.success(t('plandeck.toast.importSuccess', { name: card.name }));
    return card;
  } catch (error) {
    toast.error(t('plandeck.toast.importFailed', { message: (error as Error).message }));
  }
}

/**
 * Handed to placeMarkdown as its callback; anything but a clear yes leaves the existing card
 * alone.
 */
async function mayReplace({ id }: PlandeckSummary): Promise<'replace' | 'leave'> {
  const title = t('plandeck.confirm.replaceExists', { id });
  const isAgreed = await askToConfirm({ title, confirm: t('common.confirm'), danger: true });
  return isAgreed ? 'replace' : 'leave';
}
