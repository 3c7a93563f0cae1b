// Whether a text has arrived in its field. Editors have line ends of their own, so these don't count.
(page, { index, text }) => {
  const lengthOf = value => String(value ?? '').replace(/[\r\n]/g, '').length;
  /** Editors of code take the text out of the field at once, and draw it around that: the end of it, if it is long. */
  const isDrawnAround = field => {
    const withoutSpace = value => value.replace(/\s/g, '');
    const end = text.split('\n').map(withoutSpace).findLast(Boolean);
    const editor = field.parentElement?.parentElement;
    return Boolean(end && editor && withoutSpace(editor.textContent).includes(end));
  };
  const element = page.findElement({ index });
  const contents = element?.isContentEditable
    ? // biome-ignore lint/performance/useDomNodeTextContent: an editor may keep more than it shows
      [element.textContent, element.innerText]
    : [element?.value ?? null];
  const isThere = contents.some(content => content !== null && lengthOf(content) === lengthOf(text));
  const isBare = element?.editContext || (element?.localName === 'textarea' && element.value === '');
  return isThere || Boolean(isBare && isDrawnAround(element));
};
