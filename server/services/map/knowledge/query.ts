import type { NodeContext } from '../../../shared/records/map.ts';

/** What is looked for where the user has named no words: what the run is about. */
export function fallbackQuery(
  { node }: Pick<NodeContext, 'node'>,
  userInput: string | null,
  vars: unknown,
): string {
  const lines = [
    `Node: ${cut(node.name, 300)}`,
    node.description && `Description: ${cut(node.description, 1000)}`,
    userInput?.trim() && `Input: ${cut(userInput, 2000)}`,
    (vars ?? null) !== null && `Vars: ${cut(stableStringify(vars), 3000)}`,
  ];
  return cut(lines.filter(Boolean).join('\n'), 6000);
}

const cut = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}…` : text;

/** The same text for the same values, whatever the order of their members. */
export function stableStringify(value: unknown): string {
  const seen = new Set<unknown>();
  const sorted = (part: unknown): unknown => {
    if (typeof part !== 'object' || part === null) return part;
    if (seen.has(part)) return '[Circular]';
    seen.add(part);
    if (Array.isArray(part)) return part.map(sorted);
    const members = Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1));
    return Object.fromEntries(members.map(([name, member]) => [name, sorted(member)]));
  };
  try {
    return JSON.stringify(sorted(value));
  } catch {
    return String(value);
  }
}
