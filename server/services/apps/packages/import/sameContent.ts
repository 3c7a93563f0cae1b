import { randomBytes } from 'node:crypto';
import { parsePlandeckMd } from '../../../../shared/rules/plandeckMarkdown/index.ts';
import { withoutFrontMatter } from '../../../../shared/rules/text/withoutFrontMatter.ts';
import { withoutModel } from '../personas.ts';

/** An agent without what differs from one workbench to the next: its id and its model. */
export const agentContent = (persona: string): string =>
  withoutModel(persona.replaceAll('\r\n', '\n'))
    .replace(/^(?:id|llmId):.*\n/gm, '')
    .trim();

/** A card without its id. */
export const cardContent = (markdown: string): string =>
  JSON.stringify([{ ...parsePlandeckMd(markdown), id: '' }, withoutFrontMatter(markdown).trim()]);

interface Known {
  ids: string[];
  /** Whether one of them is what has come. */
  isSame: (id: string) => boolean;
}

/**
 * Under which id something that has come is known here: its own, or that of a copy that came before. Null when it is new
 * and its own id stands for something else.
 */
export function findSame(id: string, { ids, isSame }: Known): string | null {
  const candidates = ids.filter(known => known === id || known.startsWith(`${id}-imp-`));
  return candidates.find(isSame) ?? null;
}

export const idForCopy = (id: string): string => `${id}-imp-${randomBytes(3).toString('hex')}`;
