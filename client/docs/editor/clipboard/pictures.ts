import type { Fragment } from '@milkdown/kit/prose/model';
import type { EditorView } from '@milkdown/kit/prose/view';
import { authorization } from '../../../shared/api/request.ts';

/** Those of documents go with them, those that are written out make a text unreadable, and the others end with the page. */
const PASSING = /^\/api\/docs\/[^/]+\/assets\/([^/?#]+)$|^data:image\/|^blob:/;

/** Browsers write whole addresses into what is copied from a page. */
const shortened = (source: string) =>
  source.startsWith(`${location.origin}/`) ? source.slice(location.origin.length) : source;

/** The pictures in a pasted text that have to be copied into its new document, whose own are at `base`. */
export function passingPictures(content: Fragment, base: string): Set<string> {
  const sources = new Set<string>();
  content.descendants(({ attrs: { src } }) => {
    if (typeof src === 'string' && PASSING.test(shortened(src)) && !shortened(src).startsWith(base))
      sources.add(src);
  });
  return sources;
}

/** Reads a picture as a file of its name. */
export async function readPicture(source: string): Promise<File> {
  const address = shortened(source);
  const response = await fetch(address, { headers: address.startsWith('/') ? authorization() : {} });
  if (!response.ok) throw new Error(`${address} answered ${response.status}`);
  URL.revokeObjectURL(address);
  const name = PASSING.exec(address)?.[1];
  const blob = await response.blob();
  const kind = /\w+/.exec(blob.type.split('/')[1] ?? '');
  return new File([blob], name ? decodeURIComponent(name) : `picture.${kind}`, { type: blob.type });
}

/** Lets all pictures of one address show another. */
export function renamePicture({ state, dispatch }: EditorView, source: string, address: string): void {
  const step = state.tr.setMeta('addToHistory', false);
  state.doc.descendants(({ attrs }, at) => {
    if (attrs.src === source) step.setNodeAttribute(at, 'src', address);
  });
  dispatch(step);
}
