import type { Directive } from 'vue';
import { decode, isBackend, isLocalPath } from '../addresses.ts';
import { translate } from '../i18n.ts';
import { localFile, showPicture } from './pictures.ts';
import { readStored, writeEntry } from './storage.ts';

/** Where the backend serves pictures. Asked for by one, its other answers could hang the page or do something. */
const SERVED =
  /^\/api\/(?:uploads\/|docs\/[^/]+\/assets\/|libraries\/[^/]+\/raw\/|map\/nodes\/[^/]+\/outputs\/file$|(?:map\/files|file-content)$)/;
const ALLOWED_KEY = 'vantrel-picture-websites';

/** What a picture may load; one of a foreign website may have to wait until the user allows it. */
export interface WrittenPicture {
  address: string;
  waitsFor?: string;
}

/**
 * Finds the picture that a text names. Agents write texts, and what they have read may make them write secrets into the
 * address of a picture, which the browser would send there. Null for what is no picture.
 */
export function findPicture(source: string): WrittenPicture | null {
  const path = decode(source);
  if (path && isLocalPath(path) && !/^\/api\//i.test(source)) return { address: localFile(path) };
  const url = URL.parse(source, location.href);
  if (!url) return null;
  const { protocol, host, href } = url;
  if (protocol === 'data:' || protocol === 'blob:') return { address: href };
  if (!/^https?:$/.test(protocol)) return null;
  if (isBackend(url)) return SERVED.test(url.pathname) ? { address: url.pathname + url.search } : null;
  return readStored(ALLOWED_KEY)[host] ? { address: href } : { address: href, waitsFor: host };
}

/** Shows a picture that a text names, or in its place the question for it; one that is none leaves the image empty. */
export function showWrittenPicture(image: HTMLImageElement, source: string, name = image.alt): void {
  const picture = findPicture(source);
  if (!picture) return;
  const show = () => showPicture(image, picture.address);
  if (!picture.waitsFor) return void show();
  const button = askForPicture(picture, name, () => {
    button.replaceWith(image);
    void show();
  });
  image.replaceWith(button);
}

/** `<img v-written-picture="address">`, in an element of its own. */
export const vWrittenPicture: Directive<HTMLImageElement, string> = {
  mounted: (image, { value }) => showWrittenPicture(image, value),
};

/** The buttons of pictures that wait; they may have left the page meanwhile. */
const waiting = new Set<WeakRef<HTMLElement>>();

/** Names the website from which a picture would come, and shows the picture when the user allows it. */
export function askForPicture(
  { address, waitsFor }: WrittenPicture,
  name: string,
  show: () => void,
): HTMLElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'btn btn--sm picture-wait';
  button.title = address;
  const question = translate('common.loadPictures', { website: waitsFor });
  button.textContent = name ? `${name} · ${question}` : question;
  button.addEventListener('click', event => {
    // It may be in a link.
    event.preventDefault();
    event.stopPropagation();
    writeEntry(ALLOWED_KEY, waitsFor!, true);
    showWaiting();
  });
  button.addEventListener('allowed', show, { once: true });
  button.dataset.website = waitsFor;
  waiting.add(new WeakRef(button));
  return button;
}

function showWaiting(): void {
  const allowed = readStored(ALLOWED_KEY);
  for (const reference of waiting) {
    const button = reference.deref();
    if (button && !allowed[button.dataset.website!]) continue;
    waiting.delete(reference);
    button?.dispatchEvent(new Event('allowed'));
  }
}
