// Brings an element into view, or moves the page, or else the largest container in it that can still move.
(page, request) => {
  const USUAL_DISTANCE = 600;
  const MOVABLE = /auto|scroll|overlay/;

  const answer = (scope, container) => ({
    done: true,
    scrollY: window.scrollY,
    ...(container && { scrollTop: container.scrollTop }),
    scrolled: scope !== 'none',
    scope,
  });

  // scrollIntoView doesn't tell what it moved, so the positions of the element and all around it
  // are noted first and compared afterwards. The innermost one that moved is answered, ahead of
  // the window.
  const scrollTo = element => {
    const before = [];
    // The way up crosses shadow roots and frames; their roots and documents are no elements and
    // are passed over.
    for (let node = element; node; node = page.above(node)) {
      if (node.nodeType === Node.ELEMENT_NODE) before.push([node, node.scrollTop, node.scrollLeft]);
    }
    const windowBefore = window.scrollY;
    element.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
    // The scrolling element moves with the window, which would otherwise be answered as a
    // container.
    const container = before.find(
      ([node, top, left]) =>
        node !== document.scrollingElement && (node.scrollTop !== top || node.scrollLeft !== left),
    )?.[0];
    if (container) return answer('container', container);
    return answer(window.scrollY === windowBefore ? 'none' : 'window');
  };

  // One pixel is left as tolerance: with a scrollHeight of 1000 and a clientHeight of 400, it can
  // go down while scrollTop is below 599.
  const canMove = (element, distance) =>
    distance > 0
      ? element.scrollTop < element.scrollHeight - element.clientHeight - 1
      : element.scrollTop > 0;
  const scrollBy = distance => {
    const windowBefore = window.scrollY;
    window.scrollBy({ top: distance, behavior: 'instant' });
    if (window.scrollY !== windowBefore) return answer('window');
    const containers = [...document.body.querySelectorAll('*')].filter(
      element =>
        element.clientHeight >= 2 &&
        element.scrollHeight > element.clientHeight + 1 &&
        MOVABLE.test(getComputedStyle(element).overflowY) &&
        page.isShown(element) &&
        canMove(element, distance),
    );
    const areaOf = element => element.clientWidth * element.clientHeight;
    // The largest area goes first. One that stays where it is, although it seemed movable, leaves
    // the turn to the next.
    for (const container of containers.sort((a, b) => areaOf(b) - areaOf(a))) {
      const before = container.scrollTop;
      container.scrollBy({ top: distance, behavior: 'instant' });
      if (container.scrollTop !== before) return answer('container', container);
    }
    return answer('none');
  };

  page.checkTime(request);
  page.checkVersion(request);
  page.checkUrl(request.expectedUrl);
  // A dy that is missing, zero or no number becomes 600; a negative one moves up.
  if (!Number.isInteger(request.index)) return scrollBy(Number(request.dy) || USUAL_DISTANCE);
  const element = page.findElement(request);
  if (!element) page.fail('ELEMENT_NOT_FOUND', '元素不存在：先 snapshot 刷新引用');
  page.checkFingerprint(element, request);
  return scrollTo(element);
};
