/*
 * Turns copied content into text and pasted text or HTML into one change of the document. A paste
 * first notes a picture that comes along, then its HTML is cleaned or its plain text is read as
 * Markdown or table rows. Foreign pictures in the resulting slice are sent off for copying before
 * the slice is put in, as cells or as text.
 */
import { isTextOnlySlice } from '@milkdown/kit/prose';
import { Fragment, type Node, type Schema, Slice } from '@milkdown/kit/prose/model';
import { type EditorState, Plugin, type Transaction } from '@milkdown/kit/prose/state';
import { isInTable } from '@milkdown/kit/prose/tables';
import type { EditorView } from '@milkdown/kit/prose/view';
import type { Markdown } from '../blocks.ts';
import { pasteCells, rowsOfText } from './cells.ts';
import { cleanHtml } from './html.ts';
import { keepLines } from './lines.ts';
import { passingPictures } from './pictures.ts';
import { goBehind } from './place.ts';

interface Options {
  /**
   * A function, because the plugin is made before the editor's Markdown exists.
   */
  markdown: () => Markdown<Node>;
  /** Where the document's own pictures are. */
  pictures: string;
  /** Copies one that belongs elsewhere into the document. */
  copyPicture: (source: string, view: EditorView) => void;
}

/** What leaves the editor by the clipboard, and what comes in. */
export function clipboard({ markdown, pictures, copyPicture }: Options): Plugin {
  let picture: File | undefined;
  return new Plugin({
    props: {
      handleDOMEvents: {
        paste(_view, { clipboardData }) {
          // Set anew at each paste, also to undefined, so that the HTML cleaned next doesn't get
          // the picture of an earlier one. Returning nothing lets the editor go on with the event.
          picture = clipboardData?.files[0];
        },
      },
      clipboardTextSerializer: ({ content }) => textOf(content, markdown()),
      clipboardTextParser(given, { parentOffset }, _isPlain, { state }) {
        // At the start of a paragraph, one to three blanks would come back through `withBlanks`;
        // four or more stay, since Markdown reads them as code.
        const text = parentOffset > 0 ? given : given.replace(/^ {1,3}(?=\S)/, '');
        const areCells = isInTable(state) && text.includes('\t');
        return Slice.maxOpen(
          areCells
            ? Fragment.from(rowsOfText(text, state.schema))
            : withBlanks(text, keepLines(markdown().readPasted(text))),
        );
      },
      transformPastedHTML: html => cleanHtml(html, picture),
      transformPasted(slice, view) {
        // The copy is awaited, so its new address is set only once the slice stands in the
        // document.
        for (const source of passingPictures(slice.content, pictures)) copyPicture(source, view);
        return slice;
      },
      handlePaste(view, event, given) {
        const { state } = view;
        if (state.selection.$from.parent.type.spec.code) return false;
        const code = codeFromEditor(event.clipboardData, state.schema);
        const slice = code ? new Slice(Fragment.from(code), 0, 0) : given;
        if (slice.size === 0) return false;
        // `pasteCells` answers null only outside a table and for a slice without cells.
        const step = pasteCells(state, slice) ?? pasteText(state, slice);
        view.dispatch(step.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
        return true;
      },
    },
  });
}

function pasteText(state: EditorState, slice: Slice): Transaction {
  const text = isTextOnlySlice(slice);
  const { tr } = state;
  // With `true`, bare text takes on the marks at the cursor.
  return text ? tr.replaceSelectionWith(text, true) : goBehind(tr.replaceSelection(slice), state);
}

/** Markdown has no blanks around a text; words that are pasted between others keep theirs. */
function withBlanks(text: string, blocks: Fragment): Fragment {
  const { firstChild: only, childCount } = blocks;
  if (childCount !== 1 || only!.type.name !== 'paragraph') return blocks;
  // For " big " Markdown gives "big", and both blanks are put back around it.
  const [start, end] = [/^[^\S\r\n]+/, /[^\S\r\n]+$/].map(blanks => {
    const found = blanks.exec(text)?.[0];
    return Fragment.from(found ? only!.type.schema.text(found) : null);
  });
  return Fragment.from(only!.copy(start!.append(only!.content).append(end!)));
}

/** A few words of one paragraph as they are, cells for a spreadsheet, and all else in Markdown. */
function textOf(content: Fragment, { writePlain }: Markdown<Node>): string {
  let part = content;
  // Ends at a lone text node, or at several or no children; a lone picture has none and so becomes
  // Markdown.
  while (part.childCount === 1 && !part.firstChild!.isText) part = part.firstChild!.content;
  if (part.childCount === 1) return part.firstChild!.text!;
  const { content: children } = content;
  const isRow = ({ type }: Node) => type.spec.tableRole === 'row';
  if (!children.every(isRow)) return children.map(writePlain).join('\n\n');
  // Tabs and line ends within a cell become blanks, as they would part cells and rows here.
  return children
    .map(row => row.children.map(({ textContent }) => textContent.replace(/\s+/g, ' ')).join('\t'))
    .join('\n');
}

/** Some editors of code tell its language beside it. */
function codeFromEditor(data: DataTransfer | null, schema: Schema): Node | null {
  const text = data?.getData('text/plain');
  const about = data?.getData('vscode-editor-data');
  if (!text || !about) return null;
  const { mode: language } = JSON.parse(about);
  return language && schema.nodes.code_block!.create({ language }, schema.text(text.replace(/\r\n?/g, '\n')));
}
