/*
 * Brings the card of a template in by one of two ways: from its markdown if there is any, else
 * from the fields of its content. Both hand on `settle`, by which the caller decides about a card
 * that is already here.
 */
import type { Plandeck } from '../../../server/shared/records/plandecks.ts';
import { translate as t } from '../../shared/i18n.ts';
import { placeCard, placeMarkdown, type Settle, sameAgentHere } from '../../shared/placeCard.ts';
import { useBoardStore } from '../../shared/stores/board.ts';
import { usePlandecksStore } from '../../shared/stores/plandecks.ts';
import { type Template, textOf } from '../template.ts';

/** Answers the card, or nothing when the user keeps their own. */
export function importCard(template: Template, settle: Settle) {
  const markdown = template.markdown.trim();
  return markdown ? placeMarkdown(markdown, settle) : createCard(template, settle);
}

function createCard({ name, description, content }: Template, settle: Settle) {
  const cards = usePlandecksStore();
  // The board must be fetched before, as its agents are read without waiting. With no agents at
  // all `agent` may be '', which importing/index.ts answers with a warning.
  const fields = {
    name: textOf(content.name) || name,
    description: content.description || description,
    agent: sameAgentHere(content.agent) || useBoardStore().agents[0]?.id || '',
    category: content.category || t('templates.uncategorized'),
    tags: content.tags ?? [],
    resources: content.resources ?? [],
    workflow: content.workflow ?? [],
    conventions: content.conventions ?? { input: [], output: [], errorHandling: [] },
  } as Partial<Plandeck> & Pick<Plandeck, 'name' | 'agent'>;
  const id = textOf(content.id) || `pd-${Date.now()}`;
  return placeCard(
    {
      ...{ id, name: fields.name },
      // A given `kept` becomes the id of the new card; only null or undefined asks the store for
      // the next one.
      add: async kept => cards.createPlandeck({ ...fields, id: kept ?? (await cards.nextId()) }),
      replace: async () => {
        // Who carries it out stays.
        await cards.updatePlandeck(id, { ...fields, agent: undefined });
        return { ...fields, id };
      },
    },
    settle,
  );
}
