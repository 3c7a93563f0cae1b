import { Fragment, type Node, type Schema } from '@milkdown/kit/prose/model';

/** Line ends that Markdown reads as blanks are ones that somebody has seen in what they copied. */
export const splitLines = (nodes: readonly Node[]): Fragment =>
  Fragment.from(
    nodes.map(node =>
      node.type.name === 'hardbreak'
        ? node.type.create()
        : node.isText
          ? node
          : node.copy(splitLines(node.children)),
    ),
  );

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
