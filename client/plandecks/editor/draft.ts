import type { ChatAgent } from '../../../server/shared/records/chat.ts';
import type { Plandeck, PlandeckResource, PlandeckStep } from '../../../server/shared/records/plandecks.ts';
import { changesOf } from '../../shared/editing/changes.ts';
import { findAgent } from '../../shared/names/agents.ts';
import { conventionsToText, textToConventions } from './conventions.ts';

/** A card as its form holds it. */
export interface CardDraft {
  name: string;
  description: string;
  category: string;
  /** The id of one of the agents that are offered; of one that is gone, what is left of it. */
  agent: string;
  tags: string[];
  resources: PlandeckResource[];
  workflow: PlandeckStep[];
  /** The conventions as text. */
  input: string;
  output: string;
  errorHandling: string;
  /** What is about to be added. */
  newTag: string;
  newResource: string;
  newStep: { name: string; description: string };
}

export function draftOfCard(card: Partial<Plandeck> = {}, agents: ChatAgent[] = []): CardDraft {
  const { name = '', description = '', category = '', agent = '', conventions } = card;
  return structuredClone({
    name,
    description,
    category,
    agent: findAgent(agents, agent)?.id ?? agent,
    tags: card.tags ?? [],
    resources: card.resources ?? [],
    workflow: card.workflow ?? [],
    input: conventionsToText(conventions?.input),
    output: conventionsToText(conventions?.output),
    errorHandling: conventionsToText(conventions?.errorHandling),
    newTag: '',
    newResource: '',
    newStep: { name: '', description: '' },
  });
}

/** The card, as the backend takes it. */
export function fieldsOf(draft: CardDraft) {
  const { newTag, newResource, newStep, input, output, errorHandling, ...fields } = draft;
  const conventions = {
    input: textToConventions(input),
    output: textToConventions(output),
    errorHandling: textToConventions(errorHandling),
  };
  return { ...fields, conventions };
}

/** Only what the user has changed; of the conventions each part for itself. */
export function changedFields(draft: CardDraft, before: CardDraft, card: Plandeck): Partial<Plandeck> {
  const [now, old] = [fieldsOf(draft), fieldsOf(before)];
  const changes: Partial<Plandeck> = changesOf(now, old);
  if (changes.conventions) {
    const parts = changesOf(now.conventions, old.conventions);
    changes.conventions = { ...old.conventions, ...card.conventions, ...parts };
  }
  return changes;
}
