import type { Plandeck } from '../../../server/shared/records/plandecks.ts';
import { bare } from '../../../server/shared/rules/agentId.ts';
import {
  asWritten,
  changePlandeckMd,
  parsePlandeckMd,
  withFrontMatter,
} from '../../../server/shared/rules/plandeckMarkdown/index.ts';
import { withoutFrontMatter } from '../../../server/shared/rules/text/withoutFrontMatter.ts';
import { translate as t } from '../../shared/i18n.ts';
import { usePlandecksStore } from '../../shared/stores/plandecks.ts';
import { type CardProposal, idFromName } from './card.ts';

/** Makes a card of what the user has agreed to, whole or not at all. */
export async function createCard(proposal: CardProposal): Promise<void> {
  const cards = usePlandecksStore();
  const id = idFromName(proposal.name);
  const markdown = completeMarkdown(proposal, { id });
  const { name } = proposal;
  await cards.createPlandeck({ ...parsePlandeckMd(markdown), id, name });
  try {
    // The text stays as the agent has laid it out.
    await cards.updatePlandeckMd(id, markdown);
  } catch (error) {
    await cards.deletePlandeck(id).catch(() => {});
    throw error;
  }
}

/** A card that an agent proposes to change. */
export type CardTarget = Plandeck & { markdown: string };

/** What the user has agreed to, with all that it doesn't tell of the card. */
export async function changeCard({ id, markdown }: CardTarget, proposal: CardProposal): Promise<void> {
  await usePlandecksStore().updatePlandeckMd(id, changedMarkdown(proposal, markdown));
}

export function changedMarkdown(
  { name, description, agent, markdown }: CardProposal,
  stored: string,
): string {
  const written = parsePlandeckMd(markdown);
  const head = stored.slice(0, stored.length - withoutFrontMatter(stored).length);
  const text = `${head}${withoutFrontMatter(markdown)}`;
  const before = parsePlandeckMd(text);
  return changePlandeckMd(text, before, {
    ...before,
    name: name.trim(),
    agent: bare(agent),
    ...(!inOneLine(before.description).includes(inOneLine(description)) && { description }),
    ...(written.category !== 'general' && { category: written.category }),
    ...(written.tags.length > 0 && { tags: written.tags }),
  });
}

/**
 * The Markdown of a card says all about it. Name and agent are those that the user has agreed to; what the proposal
 * doesn't tell stays as it is in the card.
 */
export function completeMarkdown(
  { name, description, agent, markdown }: CardProposal,
  card: Partial<Plandeck>,
): string {
  const written = parsePlandeckMd(markdown);
  const head = {
    ...card,
    name: name.trim(),
    agent: bare(agent),
    ...(written.category !== 'general' && { category: written.category }),
    ...(written.tags.length > 0 && { tags: written.tags }),
  };
  const text = withFrontMatter(markdown, head);
  const isDefault = description === t('chat.proposal.defaultDesc');
  const isSaid = inOneLine(written.description).includes(inOneLine(description));
  return isSaid || (isDefault && written.description) ? text : withDescription(text, description);
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** Below the title, or where it would stand: there a card says what it is for. */
function withDescription(markdown: string, description: string): string {
  const place = /^# .*$/m.test(markdown) ? /^# .*$/m : /\n---$/m;
  return markdown.replace(place, line => `${line}\n\n${asWritten(description)}`);
}
