import { translate as t } from '../../shared/i18n.ts';

// What a contract says, in words. Without a state, all rows of the table are meant.

type State = string | null | undefined;

export const formatHandoffSentence = (table: string, state: State, name: string): string =>
  state
    ? t('table.handoffSentence', { table, state, name })
    : t('table.handoffSentenceNoState', { table, name });

export const formatSuggestSentence = (table: string, state: State, name: string): string =>
  state
    ? t('table.suggestSentence', { table, state, name })
    : t('table.suggestSentenceNoState', { table, name });

export const formatConsumeSummary = (table: string, state: State): string =>
  state ? t('table.summaryConsume', { table, state }) : t('table.summaryConsumeNoState', { table });
