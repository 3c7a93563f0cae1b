// A page goes on between the look at an element and the input: a list may be drawn anew, or move on by a row.
page => {
  const INPUT = {
    click: ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'],
    enter: ['keydown', 'keypress', 'keyup'],
    type: ['beforeinput'],
  };
  /** In case the input never comes. */
  const LASTS_MS = 2000;

  /** Typing may go to any other field of the site, once that has the focus. */
  const hasFocus = index => page.deepActiveElement() === page.findElement({ index });

  /** Keeps the input for an element from whatever stands there by then. `part` is where the mouse is to press. */
  const shield = (element, { action, index, expectedFingerprint }, part) => {
    const control = page.control();
    control.shield?.end();
    const documents = action === 'type' ? [document, ...page.framesOf(page.deepRoots())] : [];
    const views = new Set([element.ownerDocument, ...documents].map(({ defaultView }) => defaultView));
    const isThere = ({ clientX: x, clientY: y }) => {
      const { left, right, top, bottom } = part.getBoundingClientRect();
      return x >= left && x <= right && y >= top && y <= bottom;
    };
    let isJudged = false;
    const judge = event => {
      if (!isJudged) {
        isJudged = true;
        page.readAnew();
        // Some fields are named otherwise once they have the focus.
        own.isMeant = part
          ? isThere(event) && page.isSameElement(element, index, expectedFingerprint)
          : page.isSameElement(element, index) && (action !== 'type' || hasFocus(index));
      }
      if (own.isMeant) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    const end = () => {
      clearTimeout(timer);
      for (const view of views) {
        for (const name of INPUT[action]) view.removeEventListener(name, judge, true);
      }
    };
    // Enter that nobody has seen went to a frame of another site.
    const own = { isMeant: action !== 'enter' || !page.hasStrangers(), end };
    const timer = setTimeout(end, LASTS_MS);
    for (const view of views) {
      for (const name of INPUT[action]) view.addEventListener(name, judge, true);
    }
    control.shield = own;
  };
  /** Whether the input has got to the element. */
  const hasMet = () => {
    const { shield } = page.control() ?? {};
    shield?.end();
    return shield?.isMeant !== false;
  };

  return { shield, hasMet };
};
