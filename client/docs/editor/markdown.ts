import { remarkCtx, schemaCtx } from '@milkdown/kit/core';
import type { Ctx } from '@milkdown/kit/ctx';
import type { Node } from '@milkdown/kit/prose/model';
import { type MarkdownNode, ParserState, SerializerState } from '@milkdown/kit/transformer';
import { EMPTY_PARAGRAPH, type Markdown, type StoredText } from './fileText.ts';

/** How an editor reads and writes. */
export function markdownOf(ctx: Ctx): Markdown<Node> {
  const remark = ctx.get(remarkCtx);
  const schema = ctx.get(schemaCtx);
  const serialize = SerializerState.create(schema, {
    stringify: (tree: MarkdownNode) => remark.stringify(withChildren(tree) as never),
  } as unknown as typeof remark);
  const written = new WeakMap<Node, string>();

  function write(node: Node): string {
    const known = written.get(node);
    if (known !== undefined) return known;
    let text = serialize(schema.topNodeType.create(null, node)).replace(/\n+$/, '');
    // References such as [[library:…]] are read by agents, who know no escapes.
    if (node.type.name !== 'code_block') text = text.replace(/\\\[\\\[([^[\]\n]+)\]\]/g, '[[$1]]');
    written.set(node, text);
    return text;
  }

  function read(text: string): StoredText<Node> {
    const children = (remark.parse(text) as MarkdownNode).children ?? [];
    const definitions = children.filter(({ type }) => type === 'definition');
    const blocks: StoredText<Node>['blocks'] = [];
    let end = 0;
    for (const child of children) {
      if (child.type === 'definition') continue;
      const { start, end: childEnd } = child.position as Record<'start' | 'end', { offset: number }>;
      const isEmpty = child.type === 'html' && child.value === EMPTY_PARAGRAPH;
      const shown = isEmpty ? { ...child, type: 'paragraph', value: undefined, children: [] } : child;
      const root = { type: 'root', children: [shown, ...definitions] } as MarkdownNode;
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

/** Empty cells and items come without a list of children, on which writing them fails. */
function withChildren(node: MarkdownNode): MarkdownNode {
  return node.value === undefined ? { ...node, children: (node.children ?? []).map(withChildren) } : node;
}
