import { withoutFrontMatter } from '../text/withoutFrontMatter.ts';
import { readPlandeckMd, type Section } from './read.ts';

interface Part {
  kind: Section;
  heading: string;
  text: string;
}

/**
 * A proposed text of a card with all that it doesn't name of the stored one: whoever proposes a change may write only
 * the sections that are new.
 */
export function fillPlandeckMd(proposed: string, stored: string): string {
  const [own, before] = [proposed, stored].map(text => partsOf(withoutFrontMatter(text))) as [Parts, Parts];
  const taken = new Set<Part>();
  const sections = before.sections.map(part => {
    const changed = findTwin(part, before.sections, own.sections);
    if (changed) taken.add(changed);
    return changed ?? part;
  });
  const added = own.sections.filter(part => !taken.has(part));
  const opening = [own.title || before.title, own.description || before.description];
  return [...opening, ...[...sections, ...added].map(({ text }) => text)].filter(Boolean).join('\n\n');
}

/** The section with the same heading, or the only one of its kind under another. */
function findTwin({ kind, heading }: Part, own: Part[], others: Part[]): Part | undefined {
  const ofKind = (parts: Part[]) => parts.filter(part => part.kind === kind);
  const isOnly = kind !== 'other' && ofKind(own).length === 1 && ofKind(others).length === 1;
  return others.find(part => part.heading === heading) ?? (isOnly ? ofKind(others)[0] : undefined);
}

type Parts = ReturnType<typeof partsOf>;

function partsOf(markdown: string) {
  const lines = markdown.split(/\r?\n/);
  const { sections, title } = readPlandeckMd(markdown).layout;
  const textOf = (from: number, to: number) => lines.slice(from, to).join('\n').trim();
  return {
    title: title === undefined ? '' : lines[title]!.trim(),
    description: textOf((title ?? -1) + 1, sections[0]?.from ?? lines.length),
    sections: sections.map(({ section: kind, from, to }) => ({
      kind,
      heading: lines[from]!.trim().toLowerCase(),
      text: textOf(from, to),
    })),
  };
}
