import { Fragment, type Node, type Schema } from '@milkdown/kit/prose/model';

/** Line ends that Markdown reads as blanks are ones that somebody has seen in what they copied. */
const splitLines = (nodes: readonly Node[]): Fragment => changeBreaks(nodes, () => true);

/** The same, but where a program has broken a long line in the midst of a sentence. */
export const keepLines = (blocks: readonly Node[]): Fragment =>
  changeBreaks(
    blocks,
    (line, next) => line.length < LONG_LINE || /[.:!?]$/.test(line) || !/^\p{Ll}/u.test(next),
  );

const LONG_LINE = 50;

/** `isLineEnd` decides by the texts before and behind it whether one stays. */
function changeBreaks(nodes: readonly Node[], isLineEnd: (line: string, next: string) => boolean): Fragment {
  const isBreak = ({ type }: Node) => type.name === 'hardbreak';
  const lines = nodes
    .map(node => (isBreak(node) ? '\n' : node.textContent))
    .join('')
    .split('\n');
  let at = 0;
  return Fragment.from(
    nodes.map(node => {
      if (node.isText) return node;
      if (!isBreak(node)) return node.copy(changeBreaks(node.children, isLineEnd));
      return isLineEnd(lines[at++]!, lines[at]!) ? node.type.create() : node;
    }),
  );
}

/** Whatever was copied, as what can stand in one paragraph: a line for each that it had. */
export function inOneParagraph(content: Fragment, schema: Schema): Fragment {
  const { hardbreak, image } = schema.nodes;
  const lines: Fragment[] = [];
  const addText = (text: string) => {
    for (const line of text.split('\n')) lines.push(Fragment.from(line ? schema.text(line) : null));
  };
  const add = (node: Node): void => {
    if (node.type.name === 'image-block') {
      lines.push(Fragment.from(image!.create({ src: node.attrs.src, alt: node.attrs.caption })));
    } else if (node.type.spec.code) addText(node.textContent);
    else if (node.isTextblock) lines.push(splitLines(node.children));
    else if (node.type.spec.tableRole === 'row') {
      const cells = node.children.map(({ textContent }) => textContent.replaceAll('\n', ' '));
      addText(cells.filter(Boolean).join(' '));
    } else node.forEach(add);
  };
  if (content.firstChild?.isInline) lines.push(splitLines(content.content));
  else content.forEach(add);
  return lines
    .filter(({ size }) => size > 0)
    .reduce(
      (all, line) => (all.size > 0 ? all.addToEnd(hardbreak!.create()).append(line) : line),
      Fragment.empty,
    );
}
