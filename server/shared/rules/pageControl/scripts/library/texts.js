// What can be read in a page.
page => {
  const FORM_FIELDS = 'input, textarea, select';
  const EDITABLE_REGION = '[contenteditable]:not([contenteditable="false"])';
  const FIELD = `${FORM_FIELDS}, ${EDITABLE_REGION}`;
  const WITHOUT_TEXT = `script, style, noscript, ${FIELD}`;

  const isShown = element => {
    const { width, height } = element.getBoundingClientRect();
    const { visibility, display } = getComputedStyle(element);
    return width >= 2 && height >= 2 && visibility !== 'hidden' && display !== 'none';
  };
  const visible = element =>
    Boolean(element) && !element.closest('script, style, noscript') && isShown(element);
  const childrenOf = node => {
    if (node.localName === 'iframe') return page.documentIn(node)?.body ? [page.documentIn(node).body] : [];
    const assigned = node.localName === 'slot' ? node.assignedNodes({ flatten: true }) : [];
    if (assigned.length > 0) return assigned;
    return (node.nodeType === Node.ELEMENT_NODE && page.shadowFor(node))?.childNodes ?? node.childNodes;
  };
  const isSilent = element => {
    if (element.matches(WITHOUT_TEXT)) return true;
    const { visibility, display } = getComputedStyle(element);
    return visibility === 'hidden' || display === 'none';
  };
  /** The texts below an element as they are read, with what they stand in, until there are more letters than asked for. */
  const sentencesIn = (root, enough = Number.POSITIVE_INFINITY, isLeftOut = () => false) => {
    const parts = [];
    let length = 0;
    const walk = node => {
      // Frameworks write a sentence as several texts side by side.
      let sentence = '';
      const take = () => {
        const text = page.normalize(sentence);
        sentence = '';
        if (!text) return;
        parts.push({ text, within: node });
        length += text.length + 1;
      };
      for (const child of childrenOf(node)) {
        if (length > enough) return;
        if (child.nodeType === Node.TEXT_NODE && child.parentElement) {
          sentence += child.data;
        } else if (child.nodeType === Node.ELEMENT_NODE) {
          take();
          if (!isSilent(child) && !isLeftOut(child)) walk(child);
        }
      }
      take();
    };
    if (!root.closest(WITHOUT_TEXT)) walk(root);
    return parts;
  };
  const textParts = (root, enough) => sentencesIn(root, enough).map(({ text }) => text);
  const visibleText = root => page.normalize(textParts(root).join(' '));

  /** Pages split words, such as to mark what was found in them: spaces don't matter. */
  const withoutSpace = text => text.toLowerCase().replace(/\s/g, '');
  const isIn = (text, wanted) => withoutSpace(text).includes(withoutSpace(wanted));

  return { EDITABLE_REGION, FIELD, isShown, visible, sentencesIn, textParts, visibleText, isIn };
};
