import type { ConventionBlock, PlandeckConventions } from '../../records/plandecks.ts';
import { createValue, isContinuation, linesOf, readKeyLine } from './lines.ts';

/** The groups of labels in a text, which blank lines part; a text without labels stays as it is. */
export function _parseConventionsBlock(text: string): ConventionBlock {
  if (['', '-'].includes(text.trim())) return [];
  const groups = [new Map<string, string>()];
  const value = createValue();
  for (const line of linesOf(text)) {
    if (line.text === '') {
      if (line.next && isContinuation(line.next)) {
        value.skipBlankLine();
      } else {
        value.end();
        groups.push(new Map());
      }
      continue;
    }
    const entry = readKeyLine(line);
    const group = groups.at(-1)!;
    if (entry) value.begin(entry[1], content => group.set(entry[0], content));
    else if (line.isIndented) value.goOn(line);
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
