import type { Plandeck, PlandeckSummary } from '../../server/shared/records/plandecks.ts';
import { isBuiltInAgent } from '../../server/shared/rules/agentId.ts';
import {
  changePlandeckMd,
  findGaps,
  parsePlandeckMd,
} from '../../server/shared/rules/plandeckMarkdown/index.ts';
import { translate as t } from './i18n.ts';
import { findAgent } from './names/agents.ts';
import { useBoardStore } from './stores/board.ts';
import { usePlandecksStore } from './stores/plandecks.ts';

type StoredCard = Pick<Plandeck, 'id' | 'name' | 'agent'>;

interface CardFromElsewhere {
  id: string;
  name: string;
  add: (id: string | null) => Promise<StoredCard>;
  replace: (own: PlandeckSummary) => Promise<StoredCard>;
}

/** What becomes of a card that is here already: it stays, the new one takes its place, or nothing happens. */
export type Settle = (own: PlandeckSummary) => Promise<'keep' | 'replace' | 'leave'>;

/**
 * Stores a card from elsewhere. Everybody's first card is PD-001: where another card has the id, the new one gets an id
 * of its own. Answers nothing when the user has thought better of it.
 */
export async function placeCard(card: CardFromElsewhere, settle: Settle): Promise<StoredCard | undefined> {
  const cards = usePlandecksStore();
  await cards.fetchPlandecks();
  const own = cards.plandecks.find(({ id }) => id === card.id);
  if (!own) return card.add(card.id);
  if (own.name !== card.name) return card.add(null);
  const decision = await settle(own);
  if (decision === 'keep') return own;
  return decision === 'replace' ? card.replace(own) : undefined;
}

/**
 * The agent that something from elsewhere names, if this workbench has the same one. Others have the ids of their author's
 * workbench, which stand for somebody else here.
 */
export function sameAgentHere(reference: unknown): string {
  const id = typeof reference === 'string' ? reference : '';
  return isBuiltInAgent(id) && findAgent(useBoardStore().agents, id) ? id : '';
}

/**
 * The same for one that comes as Markdown; a text that makes no card is refused with what it lacks. In the place of another
 * it is carried out by the agent of that one.
 */
export async function placeMarkdown(markdown: string, settle: Settle): Promise<StoredCard | undefined> {
  const { importPlandeck } = usePlandecksStore();
  const card = parsePlandeckMd(markdown);
  const gaps = findGaps(card).map(gap => t(`plandeck.fault.${gap.type}`, { ...gap }));
  if (gaps.length > 0) throw new Error(gaps.join(t('plandeck.fault.separator')));
  const changed = (fields: Partial<Plandeck>) => changePlandeckMd(markdown, card, { ...card, ...fields });
  const agent = sameAgentHere(card.agent);
  return placeCard(
    {
      ...{ id: card.id ?? '', name: card.name ?? '' },
      add: id => importPlandeck(changed(id === null ? { agent, id: '' } : { agent })),
      replace: own => importPlandeck(changed({ agent: own.agent }), true),
    },
    settle,
  );
}
