// Tells what an act would meet, without doing it.
(page, request) => {
  const isEnter = request.action === 'enter';
  // An enter that names no element goes to whatever has the focus, also inside shadow roots and
  // frames; any other action without a match answers found: false.
  const element = page.findElement(request) ?? (isEnter ? page.deepActiveElement() : null);
  if (!element) return { found: false };
  const listed = page.control()?.listed?.get(element);
  // The request is spread last, so a fingerprint it brings itself wins over the one kept from the
  // latest snapshot.
  const expected = { expectedFingerprint: listed?.fingerprint, ...request };
  page.checkFingerprint(element, expected, '目标元素已变化，请重新快照');
  const mark = element.getAttribute('data-vnx-idx') ?? '';
  // Only digits count as an index: "12" gives 12, while "" and "1a" give null.
  const index = /^\d+$/.test(mark) ? Number(mark) : null;
  return {
    found: true,
    tag: element.localName,
    type: page.typeOf(element),
    text: page.shortLabel(element),
    in: listed?.name ?? '',
    index,
    sensitive: isEnter || page.isSensitive(element),
    multiple: Boolean(element.multiple),
    version: String(page.control()?.version ?? ''),
    url: page.pageUrl(),
    fingerprint: page.fingerprintFor(element, index),
  };
};
