import { remarkCtx, schemaCtx } from '@milkdown/kit/core';
import type { Ctx } from '@milkdown/kit/ctx';
import type { Node } from '@milkdown/kit/prose/model';
import { type MarkdownNode, ParserState, SerializerState } from '@milkdown/kit/transformer';
import { withoutEscapes } from './escapes.ts';
import { EMPTY_PARAGRAPH, type Markdown, type StoredText } from './fileText.ts';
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
  /** Those of the document that is shown: what they name in brackets is a link everywhere in it. */
  let definitions: MarkdownNode[] = [];

  const writeEscaped = (node: Node) => serialize(schema.topNodeType.create(null, node)).replace(/\n+$/, '');

  function write(node: Node): string {
    const known = written.get(node);
    if (known !== undefined) return known;
    const escaped = writeEscaped(node);
    const readsTheSame = (text: string) => {
      const { blocks } = readTree(childrenOf(text), text);
      return blocks.length === 1 && writeEscaped(blocks[0]!.node) === escaped;
    };
    const text = node.type.name === 'code_block' ? escaped : withoutEscapes(escaped, readsTheSame);
    written.set(node, text);
    return text;
  }

  const childrenOf = (text: string) => (remark.parse(text) as MarkdownNode).children ?? [];

  function read(text: string): StoredText<Node> {
    const children = childrenOf(text);
    definitions = children.filter(isDefinition);
    return readTree(children, text);
  }

  function readTree(children: MarkdownNode[], text: string): StoredText<Node> {
    const blocks: StoredText<Node>['blocks'] = [];
    let end = 0;
    for (const child of children) {
      if (isDefinition(child)) continue;
      const { start, end: childEnd } = child.position as Record<'start' | 'end', { offset: number }>;
      const isEmpty = child.type === 'html' && child.value === EMPTY_PARAGRAPH;
      const shown = isEmpty ? { ...child, type: 'paragraph', value: undefined, children: [] } : child;
      const root = { type: 'root', children: [treeToShow(shown), ...definitions] } as MarkdownNode;
      const [node] = toNodes(remark.runSync(root, text) as MarkdownNode);
      if (!node) continue;
      // The lines of an indented list belong together.
      const indent = /(?<![^\n])[ \t]*$/.exec(text.slice(end, start.offset))?.[0].length ?? 0;
      const begin = start.offset - indent;
      blocks.push({ node, text: text.slice(begin, childEnd.offset), before: text.slice(end, begin) });
      end = childEnd.offset;
    }
    return { blocks, end: text.slice(end) };
  }

  function toNodes(tree: MarkdownNode): readonly Node[] {
    const known = { parse: () => tree, runSync: () => tree };
    return ParserState.create(schema, known as unknown as typeof remark)('').children;
  }

  return { write, read };
}
