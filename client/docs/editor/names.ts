/*
 * Sets labels, roles and tab stops on elements that the editor draws without them. A map from
 * selectors to attributes is applied to the whole root once, and a mutation observer then applies
 * it to what is added later. The labels are translated when nameParts is called, so an open editor
 * keeps the language it started with.
 */
import { translate } from '../../shared/i18n.ts';

const t = (key: string) => translate(`docs.editor.${key}`);

/** What the parts of the editor lack for those who hear the page or use it by keyboard, by where they are. */
const missing = (): Record<string, Record<string, string>> => ({
  '.ProseMirror': { 'aria-label': t('text'), 'aria-multiline': 'true' },
  '.cm-content': { 'aria-label': t('slashCode'), tabindex: '0' },
  '.milkdown-list-item-block > li': { role: 'listitem' },
  '.language-list': { 'aria-label': t('codeSearchLang') },
  '.language-list > li': { role: 'option' },
  '.menu-groups': { tabindex: '0' },
  '[data-role="x-line-drag-handle"] > button': { 'aria-label': t('addRow') },
  '[data-role="y-line-drag-handle"] > button': { 'aria-label': t('addColumn') },
  '[data-role="row-drag-handle"] button': { 'aria-label': t('deleteRow') },
  '[data-role="col-drag-handle"] button:nth-child(1)': { 'aria-label': t('alignLeft') },
  '[data-role="col-drag-handle"] button:nth-child(2)': { 'aria-label': t('alignCenter') },
  '[data-role="col-drag-handle"] button:nth-child(3)': { 'aria-label': t('alignRight') },
  '[data-role="col-drag-handle"] button:nth-child(4)': { 'aria-label': t('deleteColumn') },
});

/** Names the parts of an editor, now and when they come; answers what ends this. */
export function nameParts(root: HTMLElement): () => void {
  const parts = Object.entries(missing());
  const any = parts.map(([selector]) => selector).join();
  const name = (added: Element) => {
    // querySelectorAll finds only what is inside an element, so the added element itself is put in
    // front.
    for (const element of [added, ...added.querySelectorAll(any)]) {
      // The first selector that matches decides, so an element gets the attributes of one entry.
      // Added elements that match none get nothing.
      const [, attributes = {}] = parts.find(([selector]) => element.matches(selector)) ?? [];
      for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value);
    }
  };
  name(root);
  const observer = new MutationObserver(changes => {
    for (const { addedNodes } of changes) {
      for (const node of addedNodes) if (node instanceof Element) name(node);
    }
  });
  // Attributes aren't observed, so setting them above doesn't call the observer again.
  observer.observe(root, { childList: true, subtree: true });
  return () => observer.disconnect();
}
