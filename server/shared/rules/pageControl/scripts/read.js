// Answers a part of what can be read in the page, its main region or one element.
(page, request) => {
  const HIGHEST_OFFSET = 1_000_000;
  const LONGEST = 6000;
  const within = (value, usual, lowest, highest) =>
    Math.min(Math.max(Number(value) || usual, lowest), highest);

  const findElement = () => {
    const element = page.findElement(request);
    if (!element) page.fail('ELEMENT_NOT_FOUND', '元素不存在：请重新快照');
    if (element.closest(page.FIELD)) page.fail('READ_FORBIDDEN', '表单和可编辑内容只能由用户读取');
    page.checkFingerprint(element, request);
    return element;
  };
  const findRoot = () => {
    if (request.target === 'element') return findElement();
    return (request.target === 'main' && page.deepAll('main, [role="main"]')[0]) || document.body;
  };

  page.checkVersion(request);
  page.checkUrl(request.expectedUrl);
  const root = findRoot();
  const offset = within(request.offset, 0, 0, HIGHEST_OFFSET);
  const limit = within(request.limit, 4000, 1, LONGEST);
  const text = page.normalize(page.textParts(root, offset + limit + 1).join(' '));
  let end = Math.min(text.length, offset + limit);
  // A sign such as an emoji has two halves, which stay together.
  const isSplit = /[\uD800-\uDBFF]/.test(text[end - 1]) && /[\uDC00-\uDFFF]/.test(text[end] ?? '');
  if (end > offset + 1 && isSplit) end--;
  return { text: text.slice(offset, end), offset, next_offset: end, has_more: end < text.length };
};
