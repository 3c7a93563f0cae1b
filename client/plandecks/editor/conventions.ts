import type { ConventionBlock } from '../../../server/shared/records/plandecks.ts';

/** What a text without labels gets as its label. */
const CONTENT = '内容';

interface Entry {
  label: string;
  lines: string[];
  depth: number;
}

/** A line for each label, a blank one between the groups; further lines of a content are indented. */
export function conventionsToText(block: ConventionBlock | undefined): string {
  const groups = typeof block === 'string' ? [block.trim() ? { [CONTENT]: block } : {}] : (block ?? []);
  return groups.map(group => Object.entries(group).map(toLines).join('\n')).join('\n\n');
}

const toLines = ([label, content]: [string, unknown]): string =>
  `${label}: ${String(content).replaceAll('\n', '\n  ')}`;

/** What stands before the first label of a group is no convention. */
export function textToConventions(text: string): Record<string, string>[] {
  const groups: Entry[][] = [];
  let entry: Entry | undefined;
  let isGap = true;
  for (const line of text.split(/\r?\n/)) {
    const depth = line.search(/\S/);
    const [, label, content] = /^\s*(\S.*?)\s*[:：]\s*(.*)$/.exec(line) ?? [];
    if (depth < 0) {
      isGap = true;
      entry?.lines.push('');
    } else if (entry && (depth > entry.depth || !(label || isGap))) {
      isGap = false;
      entry.lines.push(line.slice(Math.min(depth, entry.depth + 2)).trimEnd());
    } else if (label) {
      if (isGap) groups.push([]);
      isGap = false;
      entry = { label, lines: [content!], depth };
      groups.at(-1)!.push(entry);
    }
  }
  return groups.map(group => Object.fromEntries(group.map(toPair)));
}

const toPair = ({ label, lines }: Entry) => [label, lines.join('\n').trim()];
