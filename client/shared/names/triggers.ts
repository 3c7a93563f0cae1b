import { ROWS_WATCHED, TABLE_WATCHED } from '../../../server/shared/rules/messages/agentPrompts.ts';
import { translate as t } from '../i18n.ts';

/** What a trigger is for: the agent's own words, or what the business map has it watch. */
export function titleOfTrigger(description: string): string {
  const rows = ROWS_WATCHED.read(description);
  if (rows) return t('chat.hooks.watchesRows', rows);
  const table = TABLE_WATCHED.read(description);
  return table ? t('chat.hooks.watchesTable', table) : description;
}
