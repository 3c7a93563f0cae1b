import { imageBlockSchema } from '@milkdown/kit/component/image-block';
import { nodeViewCtx } from '@milkdown/kit/core';
import { imageSchema } from '@milkdown/kit/preset/commonmark';
import type { Node } from '@milkdown/kit/prose/model';
import type { NodeView, NodeViewConstructor } from '@milkdown/kit/prose/view';
import { $view } from '@milkdown/kit/utils';
import { pictureAddress } from '../../shared/platform/pictures.ts';
import { askForPicture, findPicture, type WrittenPicture } from '../../shared/platform/writtenPictures.ts';

/** An address at which there is nothing; without one the editor would ask for a picture. */
const NOTHING = 'data:,';

/** What the editor loads for the picture that a document names. */
export function shownAddress(source: string): string | Promise<string> {
  if (!source) return '';
  const picture = findPicture(source);
  return picture && !picture.waitsFor ? pictureAddress(picture.address) : NOTHING;
}

/** The editor's own views of pictures, which come only when the picture's website is allowed. */
export const pictureViews = [imageBlockSchema, imageSchema].map(({ node: type }) =>
  $view(type, ctx => {
    const guarded: NodeViewConstructor = (node, ...others) => {
      const views = ctx.get(nodeViewCtx);
      const [, openView] = views.find(([id, view]) => id === type.id && view !== guarded)!;
      const open = () => openView(node, ...others);
      const picture = waitingPicture(node);
      return picture ? askingView(picture, node, open) : leavingView(open());
    };
    return guarded;
  }),
);

function waitingPicture(node: Node): WrittenPicture | null {
  const picture = node.attrs.src ? findPicture(node.attrs.src) : null;
  return picture?.waitsFor ? picture : null;
}

/** The editor's view, until its node names a picture that has to wait: then the editor makes a new one. */
function leavingView(view: NodeView): NodeView {
  return { ...view, update: (node, ...others) => !waitingPicture(node) && view.update!(node, ...others) };
}

function askingView(picture: WrittenPicture, { isInline, attrs }: Node, open: () => NodeView): NodeView {
  let opened: NodeView | undefined;
  const dom = document.createElement(isInline ? 'span' : 'div');
  const button = askForPicture(picture, attrs.alt || attrs.caption || '', () => {
    opened = leavingView(open());
    dom.replaceChildren(opened.dom);
  });
  dom.append(button);
  return {
    dom,
    update: (...next) => opened?.update?.(...next) ?? false,
    stopEvent: event => opened?.stopEvent?.(event) ?? event.target === button,
    selectNode: () => opened?.selectNode?.(),
    deselectNode: () => opened?.deselectNode?.(),
    destroy: () => opened?.destroy?.(),
  };
}
