/*
 * Turns Markdown into ProseMirror nodes and back, one top-level block at a time, keeping for each
 * block the piece of the source that it came from. `read` also remembers the definitions of its
 * text; the trial readings that decide which escapes can go use them, so the shown text has to be
 * read first. Pasted text brings its own definitions and leaves the remembered ones alone. What is
 * written is kept by node, which works because nodes never change.
 */
import { remarkCtx, schemaCtx } from '@milkdown/kit/core';
import type { Ctx } from '@milkdown/kit/ctx';
import type { Node } from '@milkdown/kit/prose/model';
import { type MarkdownNode, ParserState, SerializerState } from '@milkdown/kit/transformer';
import { EMPTY_PARAGRAPH, type Markdown, type StoredText } from './blocks.ts';
import { withoutEscapes } from './escapes.ts';
import { treeToShow, treeToWrite } from './markdownTree.ts';

const isDefinition = ({ type }: MarkdownNode): boolean => type === 'definition';

/** How an editor reads and writes. */
export function markdownOf(ctx: Ctx): Markdown<Node> {
  const remark = ctx.get(remarkCtx);
  const schema = ctx.get(schemaCtx);
  const serialize = SerializerState.create(schema, {
    stringify: (tree: MarkdownNode) => remark.stringify(treeToWrite(tree) as never),
  } as unknown as typeof remark);
  const written = new WeakMap<Node, string>();
  const plain = new WeakMap<Node, string>();
  /** Those of the document that is shown: what they name in brackets is a link everywhere in it. */
  let shownDefinitions: MarkdownNode[] = [];

  // Two texts read the same if this gives the same for both. It has to use `write`: `writePlain`
  // would call it again without end.
  const reading = (text: string) =>
    readTree(childrenOf(text), text)
      .blocks.map(({ node }) => write(node))
      .join('\n\n');

  function write(node: Node): string {
    const known = written.get(node);
    if (known !== undefined) return known;
    const text = serialize(schema.topNodeType.create(null, node)).replace(/\n+$/, '');
    written.set(node, text);
    return text;
  }

  function writePlain(node: Node): string {
    const known = plain.get(node);
    if (known !== undefined) return known;
    // In a code block a backslash is content, not an escape.
    const text = node.type.name === 'code_block' ? write(node) : withoutEscapes(write(node), reading);
    plain.set(node, text);
    return text;
  }

  const childrenOf = (text: string) => (remark.parse(text) as MarkdownNode).children ?? [];

  function read(text: string): StoredText<Node> {
    const children = childrenOf(text);
    shownDefinitions = children.filter(isDefinition);
    return readTree(children, text);
  }

  function readPasted(text: string): Node[] {
    const children = childrenOf(text);
    return readTree(children, text, children.filter(isDefinition)).blocks.map(({ node }) => node);
  }

  function readTree(
    children: MarkdownNode[],
    text: string,
    definitions = shownDefinitions,
  ): StoredText<Node> {
    const blocks: StoredText<Node>['blocks'] = [];
    let end = 0;
    for (const child of children) {
      // Its source isn't lost: it ends up in `before` of the next block or in `end`, so all pieces
      // joined give the whole text again.
      if (isDefinition(child)) continue;
      const { start, end: childEnd } = child.position as Record<'start' | 'end', { offset: number }>;
      const isEmpty = child.type === 'html' && child.value === EMPTY_PARAGRAPH;
      const shown = isEmpty ? { ...child, type: 'paragraph', value: undefined, children: [] } : child;
      // Each block is transformed by itself, so the definitions have to come along for its
      // references to be resolved.
      const root = { type: 'root', children: [treeToShow(shown), ...definitions] } as MarkdownNode;
      const [node] = toNodes(remark.runSync(root, text) as MarkdownNode);
      if (!node) continue;
      // The lines of an indented list belong together.
      const indent = /(?<![^\n])[ \t]*$/.exec(text.slice(end, start.offset))?.[0].length ?? 0;
      // After `***`, a line `  * indented` has its list start at the asterisk; the two blanks go
      // to the block, and only the line break stays in `before`.
      const begin = start.offset - indent;
      blocks.push({ node, text: text.slice(begin, childEnd.offset), before: text.slice(end, begin) });
      end = childEnd.offset;
    }
    return { blocks, end: text.slice(end) };
  }

  function toNodes(tree: MarkdownNode): readonly Node[] {
    // The tree is already parsed and transformed, so both steps just hand it back, and the text
    // passed in doesn't matter.
    const known = { parse: () => tree, runSync: () => tree };
    return ParserState.create(schema, known as unknown as typeof remark)('').children;
  }

  return { write, writePlain, plainLine: line => withoutEscapes(line, reading), read, readPasted };
}
