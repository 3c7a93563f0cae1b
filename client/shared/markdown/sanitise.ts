import DOMPurify from 'dompurify';

/** The usual safe addresses, pictures of this page, and paths of this computer with a drive letter. */
const ADDRESSES = /^(?:(?:https?|mailto|tel|blob):|[a-z]:(?:[\\/]|%5c)|[^a-z]|[a-z+.-]+(?:[^a-z+.:-]|$))/i;

const purifier = DOMPurify(window);
// Set once: reading the rules takes longer than cleaning a paragraph.
purifier.setConfig({
  RETURN_DOM_FRAGMENT: true,
  ALLOWED_URI_REGEXP: ADDRESSES,
  FORBID_TAGS: ['style', 'form', 'textarea', 'select', 'button', 'dialog'],
  FORBID_ATTR: ['popover', 'popovertarget', 'popovertargetaction'],
});

/**
 * Turns outside HTML into elements that can do no harm: no scripts, and nothing that reaches beyond the place
 * where it is shown, such as styles for the whole page, layers on top of it, and fields that ask for something.
 */
export function sanitise(html: string): DocumentFragment {
  return purifier.sanitize(html) as unknown as DocumentFragment;
}
