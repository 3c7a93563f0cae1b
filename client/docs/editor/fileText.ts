import { diff3Merge, diffIndices } from 'node-diff3';

/** What stands at the top of a document: a paragraph, a list, a table. The editor never changes one, it replaces it. */
export interface EditorNode {
  type: { name: string };
  childCount: number;
  eq(other: this): boolean;
}

/** A block as it stands in the file. */
export interface StoredBlock<Node> {
  node: Node;
  text: string;
  /** What stands between it and the block before: blank lines, but also definitions, which the editor doesn't show. */
  before: string;
}

export interface StoredText<Node> {
  blocks: StoredBlock<Node>[];
  /** What follows the last block. */
  end: string;
}

/** What the editor makes of Markdown, and Markdown of what is in it. */
export interface Markdown<Node> {
  /** A block as the editor writes it. */
  write: (node: Node) => string;
  /** A text with the place of each block in it. */
  read: (text: string) => StoredText<Node>;
}

/** Blank lines belong to the line behind them: the editor has its own idea of where they stand in a list. */
const LINE_END = /(?<!\n[ \t]*)\n/;
const BLANK_LINE = '\n\n';
/** How an empty paragraph between others outlives the file. */
export const EMPTY_PARAGRAPH = '<br />';

const isEmpty = (node: EditorNode) => node.type.name === 'paragraph' && node.childCount === 0;

export const joinBlocks = ({ blocks, end }: StoredText<unknown>): string =>
  blocks.map(({ before, text }) => before + text).join('') + end;

/**
 * Puts what is in the editor into the text that it came from. The editor writes everything in its own way; so a block
 * that still reads as it did stays as it stood in the file, and so do the lines of the others that nobody has edited.
 */
export function storeBlocks<Node extends EditorNode>(
  nodes: Node[],
  stored: StoredText<Node>,
  markdown: Markdown<Node>,
): StoredText<Node> {
  const shown = nodes.slice(0, nodes.findLastIndex(node => !isEmpty(node)) + 1);
  const origins = findOrigins(
    stored.blocks.map(({ node }) => node),
    shown,
    markdown.write,
  );
  /** Definitions serve the whole text, whatever becomes of the blocks around them. */
  const definitionsIn = (from: number, to?: number) =>
    stored.blocks
      .slice(from, to)
      .map(({ before }) => before.trimEnd())
      .join('');
  const definitions = definitionsIn(0) + stored.end.trimEnd();
  const blocks: StoredBlock<Node>[] = [];
  let passed = 0;
  shown.forEach((node, index) => {
    const origin = origins[index];
    const lost = origin ? definitionsIn(passed, origin.at) : '';
    passed = (origin?.at ?? passed - 1) + 1;
    const was = origin && stored.blocks[origin.at];
    const previous = blocks.at(-1);
    const isJoined = origin?.at === (previous ? (origins[index - 1]?.at ?? -2) + 1 : 0);
    const before = was && (isJoined || /\n\s*\n/.test(was.before)) ? was.before : BLANK_LINE;
    let text = was && origin.isSame ? was.text : markdown.write(node) || EMPTY_PARAGRAPH;
    if (was && !origin.isSame) text = keepStyle(was, text, definitions, markdown);
    if (previous && previous.node.type === node.type) text = markApart(previous.text, text);
    blocks.push({ node, text, before: lost + (previous || isJoined ? before : '') });
  });
  return { blocks, end: definitionsIn(passed) + stored.end };
}

/** The block of the file that one in the editor comes from, and whether it still reads the same. */
type Origin = { at: number; isSame: boolean } | undefined;

function findOrigins<Node extends EditorNode>(
  stored: Node[],
  nodes: Node[],
  write: (node: Node) => string,
): Origin[] {
  const isSame = (a: Node, b: Node) => a === b || a.eq(b) || (a.type === b.type && write(a) === write(b));
  let start = 0;
  while (start < stored.length && start < nodes.length && isSame(stored[start]!, nodes[start]!)) start++;
  let rest = 0;
  const most = Math.min(stored.length, nodes.length) - start;
  while (rest < most && isSame(stored.at(-1 - rest)!, nodes.at(-1 - rest)!)) rest++;

  // Only what lies between has to be written to be compared.
  const changes = diffIndices(
    stored.slice(start, stored.length - rest).map(write),
    nodes.slice(start, nodes.length - rest).map(write),
  );
  const origins: Origin[] = [];
  let at = 0;
  const keepUntil = (end: number) => {
    while (at < end) origins.push({ at: at++, isSame: true });
  };
  for (const { buffer1, buffer2 } of changes) {
    const [from, count] = buffer1 as [number, number];
    keepUntil(start + from);
    for (let index = 0; index < buffer2[1]!; index++) {
      const isSameKind = index < count && stored[at + index]!.type === nodes[origins.length]!.type;
      origins.push(isSameKind ? { at: at + index, isSame: false } : undefined);
    }
    at += count;
  }
  keepUntil(stored.length);
  return origins;
}

/** An edited block in which nothing but the edit differs from the file, if it then still reads as it should. */
function keepStyle<Node extends EditorNode>(
  { node, text }: StoredBlock<Node>,
  written: string,
  definitions: string,
  { read, write }: Markdown<Node>,
): string {
  const bullet = /^ *([*+])(?= )/.exec(text)?.[1];
  const [stored, before, now] = [text, write(node), written].map((text, at) =>
    (bullet && at > 0 ? text.replace(/^( *)-(?= |$)/gm, `$1${bullet}`) : text).split(LINE_END),
  ) as [string[], string[], string[]];
  if (stored.length !== before.length) return written;
  const lines: string[] = [];
  let at = 0;
  for (const { buffer1, buffer2Content } of diffIndices(before, now)) {
    const [from, count] = buffer1 as [number, number];
    const isInPlace = count === buffer2Content.length;
    lines.push(...stored.slice(at, from));
    buffer2Content.forEach((line, index) => {
      lines.push(isInPlace ? mergeWords(stored[from + index]!, before[from + index]!, line) : line);
    });
    at = from + count;
  }
  lines.push(...stored.slice(at));
  const kept = lines.join('\n');
  // Without a note behind it, its mark would be read as text.
  const notes = new Set(kept.match(/\[\^[^\]\s]+\](?!:)/g));
  const { blocks } = read([kept + definitions, ...[...notes].map(mark => `${mark}: -`)].join(BLANK_LINE));
  return blocks.length === 1 + notes.size && write(blocks[0]!.node) === written ? kept : written;
}

function mergeWords(stored: string, before: string, now: string): string {
  const [a, o, b] = [stored, before, now].map(text => text.match(/[\p{L}\p{N}]+|\s+|./gu) ?? []);
  return diff3Merge(a!, o!, b!)
    .flatMap(({ ok, conflict }) => ok ?? conflict?.b ?? [])
    .join('');
}

/** Two lists in a row would be read as one, unless their marks differ. */
function markApart(previous: string, text: string): string {
  const markOf = (text: string) => /^ *(?:\d+([.)])|([-*+]))(?:\s|$)/.exec(text)?.slice(1).join('');
  const mark = markOf(text);
  if (!mark || mark !== markOf(previous)) return text;
  const other = { '.': ')', ')': '.', '-': '*', '*': '-', '+': '-' }[mark]!;
  const indent = /^ */.exec(text)![0];
  return text.replace(new RegExp(`^(${indent}\\d*)[-+*.)](?= |$)`, 'gm'), (_, start) => start + other);
}
