import { _syncPlandeckToSteps } from '../../models/plandeckSteps.ts';
import type { Plandeck } from '../../shared/records/plandecks.ts';
import {
  _writePlandeckPair,
  mergeMarkdown,
  plandeckExists,
  readNewest,
  today,
  writeWithMarkdown,
} from '../../storage/plandecks/index.ts';

/** Lays the fields over the card, and over what somebody has edited in its Markdown meanwhile. */
export function updatePlandeck(id: string, fields: Partial<Plandeck>): Plandeck {
  requirePlandeck(id);
  const before = readNewest(id);
  return keep(_writePlandeckPair({ ...before, ...fields, id, updatedAt: today() }, before));
}

/** The Markdown stays as it was written, and the card becomes what it says. */
export function updatePlandeckMd(id: string, markdown: string): Plandeck {
  requirePlandeck(id);
  return keep(writeWithMarkdown(mergeMarkdown(readNewest(id), markdown), markdown));
}

export function requirePlandeck(id: string): void {
  if (!plandeckExists(id)) throw new Error(`Plandeck ${id} not found`);
}

function keep(card: Plandeck): Plandeck {
  _syncPlandeckToSteps(card);
  return card;
}
