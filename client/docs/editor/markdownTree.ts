import type { MarkdownNode } from '@milkdown/kit/transformer';

const LINE_BREAK = /^<br\s*\/?>$/i;
const BOX = /^\[([ xX])\]$/;

/** What Markdown has no sign for in the cell of a table is written as HTML, and shown as what it is. */
export function treeToShow(node: MarkdownNode, isInCell = false): MarkdownNode {
  if (isInCell && node.type === 'html' && LINE_BREAK.test(String(node.value))) return { type: 'break' };
  return eachChild(emptyTask(node) ?? node, child =>
    treeToShow(child, isInCell || node.type === 'tableCell'),
  );
}

/** Markdown takes the box of a task for a text as long as nothing stands behind it. */
function emptyTask(node: MarkdownNode): MarkdownNode | undefined {
  const [first, ...others] = (node.type === 'listItem' && node.children) || [];
  const [text, ...more] = first?.children ?? [];
  const [box, tick] = BOX.exec(String(text?.value)) ?? [];
  if (!text || !box || more.length > 0) return undefined;
  const { start, end } = text.position as Record<'start' | 'end', { offset: number }>;
  const isEscaped = end.offset - start.offset > box.length;
  return isEscaped
    ? undefined
    : { ...node, checked: tick !== ' ', children: [{ ...first!, children: [] }, ...others] };
}

/** Addresses stand in the file as people type them. */
export function treeToWrite(node: MarkdownNode, isInCell = false): MarkdownNode {
  if (isInCell && node.type === 'break') return { type: 'html', value: '<br>' };
  if (node.value !== undefined) return node;
  // Empty cells and items come without a list of children, on which writing them fails.
  const children = joinTexts(partSigns((node.children ?? []).map(plainAddress)));
  const spread = node.spread && !isTight(children);
  return eachChild({ ...node, children, spread }, child =>
    treeToWrite(child, isInCell || node.type === 'tableCell'),
  );
}

/** An item needs no blank line above the list in it, unless that would be read as text. */
const isTight = ([first, ...lists]: MarkdownNode[]): boolean =>
  first?.type === 'paragraph' &&
  lists.every(({ type, ordered, start }) => type === 'list' && (!ordered || (start ?? 1) === 1));

interface Writer {
  safe(text: string, config: object): string;
}

/** The editor would leave out every escape in a text that ends with a blank, as that itself must not be escaped. */
export function writeText(
  { value }: { value: string },
  _parent: unknown,
  writer: Writer,
  info: { after: string },
): string {
  const words = value.trimEnd();
  const blanks = value.slice(words.length);
  return words ? writer.safe(words, { ...info, after: blanks[0] ?? info.after, encode: [] }) + blanks : value;
}

const eachChild = (node: MarkdownNode, change: (child: MarkdownNode) => MarkdownNode): MarkdownNode =>
  node.children ? { ...node, children: node.children.map(change) } : node;

function plainAddress(node: MarkdownNode): MarkdownNode {
  const [text, ...others] = node.type === 'link' && !node.title ? (node.children ?? []) : [];
  if (text?.type !== 'text' || others.length > 0) return node;
  const address = String(text.value);
  const isPlain =
    (/^https?:\/\//i.test(address) && node.url === address) ||
    (/^www\./i.test(address) && node.url === `http://${address}`) ||
    node.url === `mailto:${address}`;
  return isPlain ? text : node;
}

const MARKS = new Set(['strong', 'emphasis', 'delete']);
const LETTER = /^(?!\p{sc=Han}|\p{sc=Hiragana}|\p{sc=Katakana}|\p{sc=Hangul})[\p{L}\p{N}]$/u;
/** Those of Chinese texts may stand anywhere. */
const SIGN = /(?![\u3000-\u303f\uff00-\uffef])[\p{P}\p{S}]/u.source;
const SIGNS_AT_START = new RegExp(`^(?:${SIGN}\\s*)+`, 'u');
const SIGNS_AT_END = new RegExp(`(?:\\s*${SIGN})+$`, 'u');

/**
 * Markdown marks no text that has a sign at its edge and a letter right behind that, as in "**Total:**5": it would show
 * the asterisks. There the sign stands outside.
 */
function partSigns(nodes: MarkdownNode[]): MarkdownNode[] {
  return nodes.flatMap((node, at): MarkdownNode | MarkdownNode[] => {
    const [text, ...others] = MARKS.has(node.type) ? (node.children ?? []) : [];
    if (text?.type !== 'text' || others.length > 0) return node;
    const value = String(text.value);
    const isLetter = (neighbour: MarkdownNode | undefined, place: number) =>
      neighbour?.type === 'text' && LETTER.test([...String(neighbour.value)].at(place) ?? '');
    const start = (isLetter(nodes[at - 1], -1) && SIGNS_AT_START.exec(value)?.[0]) || '';
    const rest = value.slice(start.length);
    const end = (isLetter(nodes[at + 1], 0) && SIGNS_AT_END.exec(rest)?.[0]) || '';
    if (!start && !end) return node;
    const plain = (value: string) => (value ? [{ type: 'text', value }] : []);
    const words = rest.slice(0, rest.length - end.length);
    const marked = words ? [{ ...node, children: [{ ...text, value: words }] }] : [];
    return [...plain(start), ...marked, ...plain(end)];
  });
}

/** What is escaped in a text depends on all that stands in its line. */
function joinTexts(nodes: MarkdownNode[]): MarkdownNode[] {
  const joined: MarkdownNode[] = [];
  for (const node of nodes) {
    const last = joined.at(-1);
    if (node.type === 'text' && last?.type === 'text')
      joined.splice(-1, 1, { ...last, value: `${last.value}${node.value}` });
    else joined.push(node);
  }
  return joined;
}
