import { Crepe } from '@milkdown/crepe';
import { setCodeMirrorTheme } from '@milkdown/crepe/feature/code-mirror';
import { editorViewCtx, editorViewOptionsCtx, remarkStringifyOptionsCtx } from '@milkdown/kit/core';
import { clipboard as ownClipboard } from '@milkdown/kit/plugin/clipboard';
import { indentPlugin } from '@milkdown/kit/plugin/indent';
import { listener } from '@milkdown/kit/plugin/listener';
import { uploadConfig } from '@milkdown/kit/plugin/upload';
import {
  bulletListAttr,
  hardbreakFilterNodes,
  orderedListAttr,
  remarkPreserveEmptyLinePlugin,
} from '@milkdown/kit/preset/commonmark';
import { remarkGFMPlugin, tablePasteRule } from '@milkdown/kit/preset/gfm';
import type { Node } from '@milkdown/kit/prose/model';
import { Plugin } from '@milkdown/kit/prose/state';
import { cellAround } from '@milkdown/kit/prose/tables';
import { Decoration, type EditorView } from '@milkdown/kit/prose/view';
import { $inputRule, $prose, $remark } from '@milkdown/kit/utils';
import remarkCjkFriendly from 'remark-cjk-friendly';
import { repeatedListSign } from '../../shared/editing/repeatedListSign.ts';
import { translate } from '../../shared/i18n.ts';
import type { Markdown } from './blocks.ts';
import { clipboard } from './clipboard/index.ts';
import { readPicture, renamePicture } from './clipboard/pictures.ts';
import { keepCursor } from './cursor.ts';
import { featureConfigs } from './features.ts';
import { endLinks } from './links.ts';
import { longText } from './longText.ts';
import { markdownOf } from './markdown.ts';
import { writeText } from './markdownTree.ts';
import { looseMarkRules, markRules } from './marks.ts';
import { movingKeys } from './movingKeys.ts';
import { nameParts } from './names.ts';
import { keepFirstLine } from './newText.ts';
import { pictureViews } from './pictures.ts';
import { tableView } from './tables.ts';

/** Its way to write paragraphs would leave out the boxes of tasks, and isn't needed where it writes the whole text. */
const cjkFriendly = $remark(
  'cjkFriendly',
  () =>
    function () {
      remarkCjkFriendly.call(this);
      delete this.data().toMarkdownExtensions?.at(-1)?.handlers?.paragraph;
    },
);

/** Stands where pasted pictures will be. */
function uploadNote(): HTMLElement {
  const note = document.createElement('span');
  note.className = 'muted';
  note.textContent = translate('docs.editor.uploading');
  return note;
}

interface Options {
  /** Called after each change of the user. */
  onEdit: () => void;
  /** Answers the address of the stored picture. */
  upload: (file: File) => Promise<string>;
  /** Where the document's own pictures are. */
  pictures: string;
}

/** Makes an empty editor in an element. */
export async function createCrepe(
  root: HTMLElement,
  { onEdit, upload, pictures }: Options,
): Promise<{ view: EditorView; markdown: Markdown<Node>; close: () => void }> {
  const crepe = new Crepe({ root, featureConfigs: featureConfigs(upload) });
  const { editor } = crepe;
  const end = document.createElement('span');
  end.tabIndex = -1;
  await editor.remove(
    [
      // It would write the whole text anew at each change.
      listener,
      // It marks every empty cell of a table.
      remarkPreserveEmptyLinePlugin,
      // For Tab it writes blanks, which make code of the paragraph.
      indentPlugin,
      // Ours takes their place: they can't copy an empty paragraph, and drop rows.
      [ownClipboard, tablePasteRule],
      looseMarkRules,
    ].flat(2),
  );
  editor
    .config(ctx => {
      ctx.update(remarkStringifyOptionsCtx, options => {
        const handlers = { ...options.handlers, text: writeText };
        return { ...options, handlers, bullet: '-', rule: '-' } as const;
      });
      // Also cells have lines.
      ctx.set(hardbreakFilterNodes.key, ['code_block']);
      // The view of an item stands between the list and what says that it is one.
      for (const { key } of [bulletListAttr, orderedListAttr]) ctx.set(key, () => ({ role: 'list' }));
      // Before those of the editor, which put cells wherever they like.
      const plugins = [clipboard({ markdown: () => markdown, pictures, copyPicture })];
      ctx.update(editorViewOptionsCtx, options => ({ ...options, plugins }));
      ctx.set(remarkGFMPlugin.options.key, { tablePipeAlign: false });
      ctx.update(uploadConfig.key, options => ({
        ...options,
        // A failure would leave the note below in the document; the user has heard of it.
        uploader: async (files, { nodes }, ctx, place) => {
          const isInCell = cellAround(ctx.get(editorViewCtx).state.doc.resolve(place)) !== null;
          const type = nodes[isInCell ? 'image' : 'image-block']!;
          const pictures = [...files].filter(({ type }) => type.startsWith('image/'));
          const addresses = await Promise.all(pictures.map(file => upload(file).catch(() => '')));
          return addresses.filter(Boolean).map(src => type.create({ src }));
        },
        uploadWidgetFactory: (at, spec) => Decoration.widget(at, uploadNote, spec),
      }));
    })
    .use([cjkFriendly, tableView, pictureViews, markRules].flat())
    .use($inputRule(() => repeatedListSign))
    .use($prose(ctx => movingKeys(ctx, { end })))
    .use($prose(keepFirstLine))
    .use($prose(keepCursor))
    .use($prose(longText))
    .use($prose(endLinks))
    .use(
      $prose(
        () =>
          new Plugin({
            state: {
              init: () => {},
              apply(transaction) {
                // What the user can't undo isn't theirs.
                if (transaction.docChanged && transaction.getMeta('addToHistory') !== false) onEdit();
              },
            },
          }),
      ),
    );
  let markdown: Markdown<Node>;
  async function copyPicture(source: string, view: EditorView): Promise<void> {
    try {
      renamePicture(view, source, await upload(await readPicture(source)));
      onEdit();
    } catch (error) {
      console.warn('[Docs] Picture not copied:', error);
    }
  }
  await crepe.create();
  markdown = markdownOf(editor.ctx);
  root.append(end);
  const stopNaming = nameParts(root);
  // The one it brings is dark, whatever the page is.
  editor.action(setCodeMirrorTheme([]));
  return {
    view: editor.ctx.get(editorViewCtx),
    markdown,
    close() {
      stopNaming();
      void crepe.destroy();
    },
  };
}
