import DOMPurify from 'dompurify';
import { contentId, decoded } from '../../../server/shared/rules/text/inlinePictures.ts';
import { isBackend } from '../../shared/addresses.ts';
import { withoutAddresses } from './styles.ts';

const FORBIDDEN_TAGS =
  'script style iframe object embed form input button video audio source template noscript'.split(' ');
const ALLOWED_ATTRIBUTES =
  'href src alt title width height class style target rel colspan rowspan cellpadding cellspacing border align valign bgcolor color dir lang'.split(
    ' ',
  );

/** Beside the page's own purifier, because mail has pictures of its own, and stays in a frame of its own. */
const purifier = DOMPurify(window);
purifier.setConfig({
  RETURN_DOM: true,
  ALLOW_UNKNOWN_PROTOCOLS: false,
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  FORBID_TAGS: FORBIDDEN_TAGS,
  ALLOWED_ATTR: ALLOWED_ATTRIBUTES,
});

export interface CleanMail {
  html: string;
  /** Something that the network would have brought was left out. */
  isBlocked: boolean;
}

interface CleanOptions {
  /** The user lets this mail load pictures from the network. */
  isRemoteAllowed: boolean;
  /** Addresses of the pictures that came with the mail, by their content ids. */
  images: ReadonlyMap<string, string>;
}

/** Makes the HTML of a mail harmless: it runs nothing, and asks the network for nothing but what the user allows. */
export function cleanMailHtml(html: string, options: CleanOptions): CleanMail {
  const body = purifier.sanitize(html) as unknown as HTMLElement;
  const images = [...body.querySelectorAll('img')].map(image => cleanImage(image, options));
  for (const link of body.querySelectorAll('a, area')) cleanLink(link);
  const styles = [...body.querySelectorAll<HTMLElement>('[style]')].map(cleanStyle);
  const isBlocked = !options.isRemoteAllowed && [...images, ...styles].includes('remote');
  return { html: body.innerHTML, isBlocked };
}

type Found = 'remote' | undefined;

function cleanImage(image: HTMLImageElement, { isRemoteAllowed, images }: CleanOptions): Found {
  const source = image.getAttribute('src')?.trim() ?? '';
  image.removeAttribute('srcset');
  image.setAttribute('referrerpolicy', 'no-referrer');
  image.setAttribute('loading', 'lazy');
  if (/^cid:/i.test(source)) {
    const own = images.get(contentId(decoded(source.slice(4))));
    if (own) image.src = own;
    else image.remove();
    return;
  }
  if (/^https?:\/\//i.test(source)) {
    const url = URL.parse(source);
    if (!url || isBackend(url)) {
      image.remove();
      return;
    }
    if (isRemoteAllowed) return 'remote';
    image.removeAttribute('src');
    if (!image.alt) image.alt = '[remote image]';
    return 'remote';
  }
  if (source && !/^(?:blob:|data:image\/(?:png|gif|jpe?g|webp);base64,)/i.test(source)) image.remove();
}

function cleanLink(link: Element): void {
  if (!isWebAddress(link.getAttribute('href'))) link.removeAttribute('href');
  link.setAttribute('target', '_blank');
  link.setAttribute('rel', 'noopener noreferrer nofollow');
  link.setAttribute('referrerpolicy', 'no-referrer');
}

export const isWebAddress = (address: string | null): address is string =>
  /^https?:$/.test(URL.parse(address ?? '')?.protocol ?? '');

function cleanStyle(element: HTMLElement): Found {
  const style = element.getAttribute('style') ?? '';
  const clean = withoutAddresses(style);
  if (clean === null) return;
  element.setAttribute('style', clean);
  return 'remote';
}
