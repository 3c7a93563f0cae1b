import type { ConventionBlock, PlandeckConventions } from '../../records/plandecks.ts';
import { createFields } from './fields.ts';
import { type Line, linesOf, readKeyLine } from './lines.ts';

/** What a text without labels gets as its label. */
export const CONTENT = '内容';

/** The groups of labels in a text, which blank lines part; a text without labels stays as it is. */
export function _parseConventionsBlock(text: string, hasText?: (label: string) => boolean): ConventionBlock {
  if (['', '-'].includes(text.trim())) return [];
  const groups = [new Map<string, string>()];
  const fields = createFields(hasText);
  const goesOn = (line: Line) => fields.holds(line) || (line.isIndented && !readKeyLine(line));
  for (const line of linesOf(text)) {
    if (line.text === '') {
      fields.skipBlankLine(line);
      // Only the last of several blank lines looks at what follows, which may be long.
      if (line.next?.at !== line.at + 1 || goesOn(line.next)) continue;
      fields.end();
      groups.push(new Map());
      continue;
    }
    const entry = fields.read(line);
    const group = groups.at(-1)!;
    if (entry) fields.begin(entry[1], content => group.set(entry[0], content));
    else if (line.isIndented) fields.goOn(line);
  }
  const found = groups.filter(group => group.size > 0);
  return found.length > 0 ? found.map(group => Object.fromEntries(group)) : text;
}

/** Older cards hold their conventions as texts. */
export function _migrateConventions<Card extends { conventions?: PlandeckConventions }>(card: Card): Card {
  const { conventions } = card;
  if (typeof conventions !== 'object' || conventions === null) return card;
  const read = (block: ConventionBlock) =>
    typeof block === 'string' && block ? _parseConventionsBlock(block) : block;
  const { input, output, errorHandling } = conventions;
  return {
    ...card,
    conventions: {
      ...conventions,
      input: read(input),
      output: read(output),
      errorHandling: read(errorHandling),
    },
  };
}
