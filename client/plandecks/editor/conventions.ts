import type { ConventionBlock } from '../../../server/shared/records/plandecks.ts';
import { CONTENT } from '../../../server/shared/rules/plandeckMarkdown/index.ts';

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

/** A content that is indented itself, such as code, begins below its label. */
const toLines = ([label, content]: [string, unknown]): string =>
  `${label}: ${String(content)
    .replace(/^(?=[^\S\n])/, '\n')
    .replaceAll('\n', '\n  ')}`;

/** A label and its content; the colon in an address or a time is none behind a label. */
const LABELLED = /^\s*(\S.*?)\s*[:：](?!\/\/|(?<=\d:)\d)\s*(.*)$/s;

/** What stands before the first label of a group gets one, too. */
export function textToConventions(text: string): Record<string, string>[] {
  const groups: Entry[][] = [];
  let entry: Entry | undefined;
  let isGap = true;
  for (const line of text.split(/\r?\n/)) {
    const depth = line.search(/\S/);
    const [, label, content] = LABELLED.exec(line) ?? [];
    if (depth < 0) {
      isGap = true;
      entry?.lines.push('');
    } else if (entry && (depth > entry.depth || !(label || isGap))) {
      isGap = false;
      entry.lines.push(line.slice(Math.min(depth, entry.depth + 2)).trimEnd());
    } else {
      if (isGap) groups.push([]);
      isGap = false;
      entry = begin(groups.at(-1)!, { label: label ?? CONTENT, lines: [content ?? line.trim()], depth });
    }
  }
  return groups.map(group => Object.fromEntries(group.map(toPair)));
}

/** Below a sentence without a label, another one may have got it before. */
function begin(group: Entry[], entry: Entry): Entry {
  const content = group.find(({ label }) => label === CONTENT && label === entry.label);
  if (content) content.lines.push(...entry.lines);
  else group.push(entry);
  return content ?? entry;
}

const toPair = ({ label, lines }: Entry) => [label, lines.join('\n').replace(/^\n+/, '').trimEnd()];
