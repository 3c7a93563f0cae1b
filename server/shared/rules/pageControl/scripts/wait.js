// Tests once whether what is waited for is there.
(page, request) => {
  const LABELLED = `a, button, input, textarea, select, [role], [onclick], ${page.EDITABLE_REGION}`;

  const showsElement = ({ state, index, expectedFingerprint }) => {
    const element = page.findElement(request);
    // An element that can't be found fulfils a wait for hidden, but not one for visible.
    if (!element) return state === 'hidden';
    // Another element in its place fulfils neither state, so its being hidden doesn't end the
    // wait.
    if (!page.isSameElement(element, index, expectedFingerprint)) return false;
    return page.isShown(element) === (state === 'visible');
  };
  const showsText = ({ text, role }) => {
    // Blank text is answered with false, whatever the page shows.
    if (!page.normalize(text)) return false;
    const isIn = found => page.isIn(found, text);
    if (!role) return isIn(page.visibleText(document.body));
    return page
      .deepAll(LABELLED)
      .some(
        element => page.roleFor(element) === role && isIn(page.labelFor(element)) && page.visible(element),
      );
  };

  const token = page.readToken();
  switch (request.condition) {
    case 'url':
      // The query and the hash of the page are left out, so a request.url that has either of them
      // can't match.
      return { matched: location.origin + location.pathname === request.url, token };
    case 'element':
      return { matched: showsElement(request), token };
    case 'text':
      return { matched: showsText(request), token };
    default:
      return { matched: false, token };
  }
};
