import { diffIndices } from 'node-diff3';
import {
  BLANK_LINE,
  type EditorNode,
  EMPTY_PARAGRAPH,
  type Markdown,
  type StoredBlock,
  type StoredText,
} from './blocks.ts';
import { keepStyle } from './keepStyle.ts';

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
    let text = was ? was.text : markdown.writePlain(node) || EMPTY_PARAGRAPH;
    if (was && !origin.isSame) text = keepStyle(was, node, definitions, markdown) || EMPTY_PARAGRAPH;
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

/** Two lists in a row would be read as one, unless their marks differ. */
function markApart(previous: string, text: string): string {
  const markOf = (text: string) => /^ *(?:\d+([.)])|([-*+]))(?:\s|$)/.exec(text)?.slice(1).join('');
  const mark = markOf(text);
  if (!mark || mark !== markOf(previous)) return text;
  const other = { '.': ')', ')': '.', '-': '*', '*': '-', '+': '-' }[mark]!;
  const indent = /^ */.exec(text)![0];
  return text.replace(new RegExp(`^(${indent}\\d*)[-+*.)](?= |$)`, 'gm'), (_, start) => start + other);
}
