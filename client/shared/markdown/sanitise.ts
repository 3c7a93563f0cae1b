import DOMPurify from 'dompurify';
import { KNOWN_TAGS } from './tags.ts';

/** The usual safe addresses, pictures of this page, and paths of this computer with a drive letter. */
const ADDRESSES = /^(?:(?:https?|mailto|tel|blob):|[a-z]:(?:[\\/]|%5c)|[^a-z]|[a-z+.-]+(?:[^a-z+.:-]|$))/i;

/** What a style may still say; none of these can load anything or lie over something else. */
const STYLES = ['color', 'background-color', 'text-align', 'font-weight'];

const purifier = DOMPurify(window);
// Set once: reading the rules takes longer than cleaning a paragraph.
purifier.setConfig({
  RETURN_DOM_FRAGMENT: true,
  ALLOWED_URI_REGEXP: ADDRESSES,
  ALLOWED_TAGS: [...KNOWN_TAGS, '#text'],
  FORBID_ATTR: ['background', 'poster', 'popover', 'popovertarget', 'popovertargetaction'],
});
purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
  if (attribute.attrName !== 'style') return;
  const { style } = element as HTMLElement;
  const kept = STYLES.filter(name => style.getPropertyValue(name));
  attribute.attrValue = kept.map(name => `${name}: ${style.getPropertyValue(name)}`).join('; ');
});

/**
 * Turns outside HTML into elements that can do no harm: no scripts, nothing that reaches beyond the place where it is
 * shown, such as layers on top of it and fields that ask for something, and nothing but pictures that loads an outside
 * address by itself.
 */
export function sanitise(html: string): DocumentFragment {
  return purifier.sanitize(html) as unknown as DocumentFragment;
}
