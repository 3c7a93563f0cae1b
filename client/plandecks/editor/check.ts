import { translate as t } from '../../shared/i18n.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import type { CardDraft } from './draft.ts';

// What keeps a card from being saved, in the user's words; empty when nothing does.

export function faultOfAgent(agent: string): string {
  if (!agent) return t('plandeck.toast.agentRequired');
  const isKnown = useBoardStore().agents.some(({ id }) => id === agent);
  return isKnown ? '' : t('plandeck.toast.agentInvalid');
}

export function faultOfNewCard({ name, agent, workflow }: CardDraft): string {
  if (!name.trim()) return t('plandeck.toast.nameRequired');
  return faultOfAgent(agent) || (workflow.length > 0 ? '' : t('plandeck.toast.workflowRequired'));
}
