import { bare } from '../../server/shared/rules/agentId.ts';

const AGENT_COLOURS = [
  '#5B6AD7',
  '#4E917A',
  '#A87D4A',
  '#7B68D9',
  '#C97A7A',
  '#3B82A6',
  '#6B7C93',
  '#5A8F6B',
];

/** The colour that an agent always has on the map. */
export function agentSwatch(agentId: string): string {
  let hash = 0;
  for (const character of bare(agentId)) hash = (hash * 31 + character.charCodeAt(0)) % 2 ** 32;
  return AGENT_COLOURS[hash % AGENT_COLOURS.length]!;
}

/**
 * The colour of a business, for `--own`; nothing where it has none of its own. Agents set it as well, and any other value
 * could make the page load an address.
 */
export const businessColour = (colour: string | null | undefined): string | undefined =>
  /^#([0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i.test(colour ?? '') ? colour! : undefined;
