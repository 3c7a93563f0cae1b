/*
 * Builds the settings that give a Crepe editor its translated labels and its handling of pictures.
 * Nearly all texts are looked up once, while the settings are built; only the label of the preview
 * toggle is looked up later, whenever the editor asks for it. Pictures are stored by the function
 * that the caller hands in, and their addresses pass through `shownAddress` before they are shown.
 */
import { EditorState, Transaction } from '@codemirror/state';
import type { CrepeConfig } from '@milkdown/crepe';
import { translate } from '../../shared/i18n.ts';
import { shownAddress } from './pictures.ts';

/**
 * Takes the short key: 'bold' is looked up as 'docs.editor.bold'.
 */
const t = (key: string) => translate(`docs.editor.${key}`);
/**
 * Makes the entries of a menu group: { h1: 'slashH1' } becomes { h1: { label: t('slashH1') } }, to
 * be spread beside the group's own label.
 */
const labels = (names: Record<string, string>) =>
  Object.fromEntries(Object.entries(names).map(([name, key]) => [name, { label: t(key) }]));

/** Those of code blocks aren't taken back in them alone: the document has one history. */
const forgetSteps = EditorState.transactionExtender.of(() => ({
  annotations: Transaction.addToHistory.of(false),
}));

/** What the editor says, in the user's language, and what it does with pictures. */
export function featureConfigs(upload: (file: File) => Promise<string>): CrepeConfig['featureConfigs'] {
  // A key from elsewhere, such as 'common.loading', has to go through `translate` itself, since
  // `t` would put the editor's prefix before it.
  return {
    placeholder: { text: t('placeholder'), mode: 'doc' },
    'image-block': {
      onUpload: upload,
      proxyDomURL: shownAddress,
      inlineUploadButton: t('imageUpload'),
      inlineUploadPlaceholderText: t('imagePasteLink'),
      blockUploadButton: t('imageUploadFile'),
      blockConfirmButton: t('imageConfirm'),
      blockUploadPlaceholderText: t('imagePasteLink'),
      blockCaptionPlaceholderText: t('imageCaption'),
    },
    'link-tooltip': { inputPlaceholder: t('linkPaste') },
    'code-mirror': {
      extensions: [forgetSteps],
      searchPlaceholder: t('codeSearchLang'),
      noResultText: t('codeNoLang'),
      copyText: t('codeCopy'),
      previewLabel: t('preview'),
      previewLoading: translate('common.loading'),
      // Depends on the state at each call, so it has to stay a function.
      previewToggleText: isCodeHidden => t(isCodeHidden ? 'previewEdit' : 'previewHide'),
    },
    'block-edit': {
      blockHandle: { getOffset: () => 8 },
      textGroup: {
        label: t('slashTextGroup'),
        ...labels({
          text: 'slashText',
          h1: 'slashH1',
          h2: 'slashH2',
          h3: 'slashH3',
          h4: 'slashH4',
          h5: 'slashH5',
          h6: 'slashH6',
          quote: 'slashQuote',
          divider: 'slashDivider',
        }),
      },
      listGroup: {
        label: t('slashListGroup'),
        ...labels({
          bulletList: 'slashBulletList',
          orderedList: 'slashOrderedList',
          taskList: 'slashTaskList',
        }),
      },
      advancedGroup: {
        label: t('slashAdvancedGroup'),
        ...labels({ image: 'slashImage', codeBlock: 'slashCode', table: 'slashTable', math: 'slashMath' }),
      },
    },
    toolbar: {
      boldLabel: t('bold'),
      italicLabel: t('italic'),
      strikethroughLabel: t('strikethrough'),
      codeLabel: t('code'),
      latexLabel: t('latex'),
      linkLabel: t('link'),
    },
  };
}
