/*
 * Turns the `src` prop into a picture, a player or a link, chosen by the file extension alone.
 * Each update works out the address, builds a fresh element and swaps it into the one box, unless
 * that same film or sound is already in it.
 */
import { element } from '../element.ts';
import type { Factory, Props } from '../state.ts';

const KINDS: Record<string, string[]> = {
  img: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp'],
  video: ['mp4', 'webm', 'mov', 'm4v'],
  audio: ['mp3', 'wav', 'ogg', 'm4a', 'flac'],
};

/** A picture, a film or a sound; a link to whatever else there is. */
export const MediaView: Factory = (body, props, { fsFileUrl }) => {
  const box = element('div', { className: 'vnx-media' });
  body.classList.add('vnx-media-body');
  body.append(box);
  let playing = '';

  const update = (next: Props) => {
    const src = String(next.src ?? '');
    // A change elsewhere in the page doesn't start a film anew.
    if (src && src === playing) return;
    const shown = src ? draw(src, /^https?:\/\//.test(src) ? src : fsFileUrl(src)) : null;
    // Only films and sounds are remembered; a picture or a link is built anew at each update, even
    // for the same `src`.
    playing = shown instanceof HTMLMediaElement ? src : '';
    box.replaceChildren(...(shown ? [shown] : []));
  };
  update(props);
  return { update };
};

function draw(src: string, address: string): HTMLElement {
  // Query and fragment are cut off first, so `a/Clip.MP4?x=1` gives `mp4`. A name without a dot
  // matches no kind and ends as a link.
  const extension = /\.([^./]*)$/.exec(src.split(/[?#]/)[0]!.toLowerCase())?.[1] ?? '';
  const kind = Object.keys(KINDS).find(name => KINDS[name]!.includes(extension));
  switch (kind) {
    case 'img':
      return element('img', { src: address, alt: '' });
    case 'video':
    case 'audio':
      return element(kind, { src: address, controls: true });
    default:
      return element('a', { href: address, target: '_blank', rel: 'noopener noreferrer' }, src);
  }
}
