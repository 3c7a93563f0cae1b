// Whether a text has arrived in its field. Editors have line ends of their own, so these don't count.
(page, { index, text }) => {
  const lengthOf = value => String(value ?? '').replace(/[\r\n]/g, '').length;
  const element = page.findElement({ index });
  const contents = element?.isContentEditable
    ? // biome-ignore lint/performance/useDomNodeTextContent: an editor may keep more than it shows
      [element.textContent, element.innerText]
    : [element?.value ?? null];
  return contents.some(content => content !== null && lengthOf(content) === lengthOf(text));
};
