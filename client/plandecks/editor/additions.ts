/*
 * Moves what is typed in the draft's input lines into its lists, changing the draft in place. Each
 * step trims the text first and empties the line only after the item has been added, so running
 * all of them again adds nothing twice.
 */
import type { PlandeckResource } from '../../../server/shared/records/plandecks.ts';
import type { CardDraft } from './draft.ts';

// What can't be added stays in its line.

export function addTag(draft: CardDraft): void {
  const tag = draft.newTag.trim();
  if (!tag || draft.tags.includes(tag)) return;
  draft.tags.push(tag);
  draft.newTag = '';
}

export function addResource(draft: CardDraft): void {
  const name = draft.newResource.trim();
  // Names are compared through nameOf, because the list may mix plain strings and records.
  if (!name || draft.resources.some(resource => nameOf(resource) === name)) return;
  draft.resources.push({ name, type: '', source: '', path: '', purpose: '' });
  draft.newResource = '';
}

export function addStep(draft: CardDraft): void {
  const name = draft.newStep.name.trim();
  if (!name) return;
  const description = draft.newStep.description.trim();
  // Steps count from 1, so the third gets index 3; unlike tags, two may share a name.
  draft.workflow.push({ index: draft.workflow.length + 1, name, description });
  draft.newStep = { name: '', description: '' };
}

/** Whoever saves also means what they have typed but not added yet. */
export function addEverything(draft: CardDraft): void {
  for (const add of [addTag, addResource, addStep]) add(draft);
}

export const nameOf = (resource: PlandeckResource): string =>
  typeof resource === 'string' ? resource : resource.name;
