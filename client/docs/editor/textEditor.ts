import { Fragment, type Node } from '@milkdown/kit/prose/model';
import { EditorState } from '@milkdown/kit/prose/state';
import { diffIndices } from 'node-diff3';
import type { TextEditor } from '../docTexts.ts';
import { createCrepe } from './crepe.ts';
import { joinBlocks, type StoredText, storeBlocks } from './fileText.ts';
import { assetBase, forEditor, forFile, splitFrontMatter } from './storedText.ts';

interface Options {
  docId: string;
  text: string;
  /** Called after each change of the user. */
  onEdit: () => void;
  /** Answers the name under which the file is stored with the document. */
  upload: (file: File) => Promise<string>;
}

/** Shows a document in an element, to be written there. */
export async function openEditor(
  root: HTMLElement,
  { docId, text, onEdit, upload }: Options,
): Promise<TextEditor & { close: () => void }> {
  const { view, markdown, close } = await createCrepe(root, {
    onEdit,
    upload: async file => assetBase(docId) + encodeURIComponent(await upload(file)),
  });
  let frontMatter = '';
  let stored = take(text);

  function take(text: string): StoredText<Node> {
    const [start, body] = splitFrontMatter(text);
    frontMatter = start;
    return markdown.read(forEditor(body, docId));
  }

  const { schema, plugins } = view.state;
  const nodes = stored.blocks.map(({ node }) => node);
  view.updateState(
    EditorState.create({ plugins, doc: schema.topNodeType.createAndFill(null, nodes) ?? undefined, schema }),
  );

  const current = () => storeBlocks([...view.state.doc.children], stored, markdown);

  function show(text: string): void {
    const shown = current().blocks;
    const next = take(text);
    const changes = diffIndices(
      shown.map(block => block.text),
      next.blocks.map(block => block.text),
    );
    const startOf = (index: number) => shown.slice(0, index).reduce((at, { node }) => at + node.nodeSize, 0);
    // Where nothing has changed, the cursor and a running composition stay; and the user only undoes their own steps.
    const step = view.state.tr.setMeta('addToHistory', false);
    for (const { buffer1, buffer2 } of changes.toReversed()) {
      const [from, count] = buffer1 as [number, number];
      const [start, added] = buffer2 as [number, number];
      const nodes = next.blocks.slice(start, start + added).map(({ node }) => node);
      step.replaceWith(startOf(from), startOf(from + count), Fragment.from(nodes));
    }
    stored = next;
    view.dispatch(step);
  }

  return { read: () => frontMatter + forFile(joinBlocks(current()), docId), show, close };
}
