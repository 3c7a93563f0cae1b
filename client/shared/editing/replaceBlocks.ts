import type { Node, ResolvedPos } from '@tiptap/pm/model';
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state';
import { diffIndices } from 'node-diff3';
import { alignTexts } from '../../../server/shared/rules/text/alignTexts.ts';

interface Block {
  node: Node;
  /** Equal blocks have equal texts. */
  text: string;
}

/** How a paragraph is stored: two that are stored in the same way needn't be the same while one is being written. */
type TextOf = (paragraph: Node) => string;

/**
 * The step that brings what others have written into an open editor. It changes only the words, cells and items that they
 * have changed: the cursor and a running composition stay, and the user only undoes their own steps.
 */
export function replaceBlocks(
  state: EditorState,
  shown: Block[],
  next: Block[],
  textOf?: TextOf,
): Transaction {
  const step = state.tr.setMeta('addToHistory', false);
  changeChildren(step, 0, shown, next, textOf);
  const { selection, storedMarks } = state;
  if (selection instanceof TextSelection) {
    const kept = TextSelection.between(follow(step, selection.$anchor), follow(step, selection.$head));
    if (!kept.eq(step.selection)) step.setSelection(kept);
  }
  return storedMarks ? step.setStoredMarks(storedMarks) : step;
}

/** Where a place is after a step; in a text that was put elsewhere, such as into a list, it is still there. */
function follow({ doc, mapping }: Transaction, $before: ResolvedPos): ResolvedPos {
  // What others write right at the cursor stands behind it.
  const place = mapping.map($before.pos, -1);
  const { parent, parentOffset } = $before;
  const words = parent.textContent.trimEnd();
  let found = place;
  if (words && mapping.mapResult($before.before()).deletedAfter) {
    let nearest = Number.POSITIVE_INFINITY;
    doc.descendants((node, start) => {
      const distance = Math.abs(start - place);
      if (!node.isTextblock || node.textContent.trimEnd() !== words || distance >= nearest) return;
      nearest = distance;
      found = start + 1 + Math.min(parentOffset, node.content.size);
    });
  }
  return doc.resolve(found);
}

/** Goes from the last to the first, so that the places of those that follow hold. */
function changeChildren(
  step: Transaction,
  start: number,
  shown: Block[],
  next: Block[],
  textOf?: TextOf,
): void {
  const starts = [start];
  for (const { node } of shown) starts.push(starts.at(-1)! + node.nodeSize);
  const [words, nextWords] = [shown, next].map(blocks =>
    blocks.map(({ node, text }) => node.textContent || text),
  );
  const places = alignTexts(diffIndices, words!, nextWords!);
  let [end, nextEnd] = [shown.length, next.length];
  const replaceBetween = (from: number, at: number) => {
    if (from === end && at === nextEnd) return;
    const nodes = next.slice(at, nextEnd).map(({ node }) => node);
    step.replaceWith(starts[from]!, starts[end]!, nodes);
  };
  for (let at = shown.length - 1; at >= 0; at--) {
    const place = places[at];
    if (place === undefined) continue;
    const [old, now] = [shown[at]!, next[place]!];
    const isSame = old.text.trimEnd() === now.text.trimEnd();
    if (!isSame && !canBecome(old.node, now.node)) continue;
    replaceBetween(at + 1, place + 1);
    if (!isSame) changeBlock(step, starts[at]!, old.node, now.node, textOf);
    [end, nextEnd] = [at, place];
  }
  replaceBetween(0, 0);
}

const canBecome = (node: Node, next: Node): boolean =>
  !node.isLeaf &&
  (node.type === next.type || (node.isTextblock && next.isTextblock && next.type.validContent(node.content)));

/** Changes a block that stands at a place into another of its kind. */
export function changeBlock(
  step: Transaction,
  start: number,
  node: Node,
  next: Node,
  textOf: TextOf = JSON.stringify,
): void {
  if (!node.sameMarkup(next)) step.setNodeMarkup(start, next.type, next.attrs, next.marks);
  if (node.isTextblock) changeWords(step, start + 1, node, next);
  else changeChildren(step, start + 1, blocksOf(node, textOf), blocksOf(next, textOf), textOf);
}

const blocksOf = ({ children }: Node, textOf: TextOf): Block[] =>
  children.map(node => ({ node, text: node.isTextblock ? textOf(node) : JSON.stringify(node) }));

function changeWords(step: Transaction, start: number, node: Node, next: Node): void {
  const [shown, written] = [wordsOf(node), wordsOf(next)];
  // A blank at the end isn't stored; somebody is about to write another word.
  if (/\s$/.test(node.textContent) && !/\s$/.test(next.textContent)) shown.words.pop();
  for (const { buffer1, buffer2 } of diffIndices(shown.words, written.words).toReversed()) {
    const [from, to] = [buffer1[0], buffer1[0] + buffer1[1]].map(at => shown.starts[at]!);
    const [first, last] = [buffer2[0], buffer2[0] + buffer2[1]].map(at => written.starts[at]!);
    step.replaceWith(start + from!, start + to!, next.content.cut(first!, last!));
  }
}

/** The words of a paragraph with how they look, and where each starts. */
function wordsOf({ children }: Node): { words: string[]; starts: number[] } {
  const words: string[] = [];
  const starts = [0];
  for (const node of children) {
    const look = JSON.stringify(node.isText ? node.marks : node);
    for (const word of node.text?.match(/(?:(?!\p{Ideographic})[\p{L}\p{N}])+|\s+|./gsu) ?? ['']) {
      words.push(look + word);
      starts.push(starts.at(-1)! + (word.length || node.nodeSize));
    }
  }
  return { words, starts };
}
