import type { Plandeck } from '../../records/plandecks.ts';
import { withoutFrontMatter } from '../text/withoutFrontMatter.ts';
import { splitList } from './appInputs.ts';
import { inOneLine } from './lines.ts';

/** The lines at the head of a card's Markdown. */
export function renderFrontMatter(card: Partial<Plandeck>): string[] {
  return [
    '---',
    `id: ${card.id ?? ''}`,
    `name: ${card.name ?? ''}`,
    `category: ${card.category || 'general'}`,
    `agent: ${card.agent ?? ''}`,
    `version: ${card.version || 'v1.0'}`,
    `tags: ${tagsOf(card).join(', ')}`,
    '---',
  ].map(inOneLine);
}

/** Puts the head of a card in the place of the one that a text has, if it has any. */
export function withFrontMatter(markdown: string, card: Partial<Plandeck>): string {
  return `${renderFrontMatter(card).join('\n')}\n\n${withoutFrontMatter(markdown)}`;
}

/** Callers, and files that were written by hand, give the tags as one text now and then. */
export function tagsOf({ tags }: { tags?: string[] | string }): string[] {
  if (typeof tags === 'string') return splitList(tags);
  return Array.isArray(tags) ? tags : [];
}
