/*
 * Opens an editor on a document and goes back and forth between the file's text and the editor's
 * blocks. A text is taken apart into front matter, stored blocks and line ending, which are kept
 * beside the editor's own state. Reading joins them with the blocks as they are now; showing
 * another text replaces them together with the editor's content.
 */
import type { Node, ResolvedPos } from '@milkdown/kit/prose/model';
import { EditorState, type Transaction } from '@milkdown/kit/prose/state';
import { lineEndOf, plainEnds, withEnds } from '../../../server/shared/rules/text/lineEnds.ts';
import { replaceBlocks } from '../../shared/editing/replaceBlocks.ts';
import type { TextEditor } from '../docTexts.ts';
import type { StoredText } from './blocks.ts';
import { createCrepe } from './crepe.ts';
import { joinBlocks, storeBlocks } from './fileText.ts';
import { startBelowTitle } from './newText.ts';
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
): Promise<TextEditor & { start: () => void; close: () => void }> {
  const { view, markdown, close } = await createCrepe(root, {
    onEdit,
    // The name becomes part of an address and is encoded for that. When the text is read, forFile
    // turns the front of this address into ./assets/.
    upload: async file => assetBase(docId) + encodeURIComponent(await upload(file)),
    pictures: assetBase(docId),
  });
  let [frontMatter, stored, lineEnd] = take(text);

  function take(text: string): [frontMatter: string, StoredText<Node>, ReturnType<typeof lineEndOf>] {
    // The split works on plain line ends, while the ending to restore is found in the text as it
    // came.
    const [start, body] = splitFrontMatter(plainEnds(text));
    return [start, markdown.read(forEditor(body, docId)), lineEndOf(text)];
  }

  const { schema, plugins } = view.state;
  const nodes = stored.blocks.map(({ node }) => node);
  // A fresh state instead of a transaction: the plugins start anew, so loading the text is no step
  // that undo could take back.
  view.updateState(
    EditorState.create({ plugins, doc: schema.topNodeType.createAndFill(null, nodes) ?? undefined, schema }),
  );

  const current = () => storeBlocks([...view.state.doc.children], stored, markdown);

  function show(text: string): boolean {
    const shown = current().blocks;
    const [start, next, end] = take(text);
    const step = replaceBlocks(view.state, shown, next.blocks, markdown.write);
    // Replacing the paragraph in which an input method is composing would break off the input. On
    // false nothing has changed yet, neither the view nor the three kept values, so the same text
    // can be shown again later.
    if (view.composing && changesParagraph(step, view.state.selection.$from)) return false;
    [frontMatter, stored, lineEnd] = [start, next, end];
    view.dispatch(step);
    return true;
  }

  return {
    read: () => withEnds(frontMatter + forFile(joinBlocks(current()), docId), lineEnd),
    show,
    start: () => startBelowTitle(view),
    close,
  };
}

/** Whether a step changes the paragraph in which a place is. */
function changesParagraph({ mapping, doc }: Transaction, $place: ResolvedPos): boolean {
  // The place right before the paragraph is followed through the step. If the paragraph only
  // moved, because blocks above it were added or removed, an equal node stands at the new place
  // and the answer is false.
  const { pos, deletedAfter } = mapping.mapResult($place.before());
  return deletedAfter || !doc.nodeAt(pos)?.eq($place.parent);
}
