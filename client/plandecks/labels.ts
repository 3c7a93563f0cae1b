import { translate as t } from '../shared/i18n.ts';

/** A card that was written without a category says "general"; a category of that name is one like any other. */
export function categoryLabel(category: string, known: string[] = []): string {
  if (!category) return t('plandeck.list.uncategorized');
  return category === 'general' && !known.includes(category) ? t('plandeck.list.general') : category;
}
