import { translate as t } from '../shared/i18n.ts';

/** A card that was written without a category says "general"; a category of that name is one like any other. */
export function categoryLabel(category: string, known: string[] = []): string {
  if (!category) return t('plandeck.list.uncategorized');
  return category === 'general' && !known.includes(category) ? t('plandeck.list.general') : category;
}

/** A field that is empty in the Markdown of a card comes back from there as a dash. */
export const isFilled = (field: string | undefined): boolean => Boolean(field) && field !== '-';
