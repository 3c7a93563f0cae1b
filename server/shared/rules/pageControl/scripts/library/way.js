// The way through a page, into its shadow roots and frames.
page => {
  /** Ends the script; who has run it is told the code and the words. */
  const fail = (code, message) => {
    throw Object.assign(new Error(message), { code });
  };
  const normalize = text =>
    String(text ?? '')
      .replace(/\s+/g, ' ')
      .trim();

  /** What is known of the page, until it navigates. */
  const control = () => window.__vnxBrowserControl ?? null;
  const openControl = () => {
    window.__vnxBrowserControl ??= { version: 0, observer: null };
    return window.__vnxBrowserControl;
  };

  const closedRoots = () => (control()?.closedShadowRoots ?? []).filter(root => root.host?.isConnected);
  const shadowFor = element =>
    element.shadowRoot ?? closedRoots().find(root => root.host === element) ?? null;
  /** The document in a frame, when the page may read it. */
  const documentIn = frame => {
    try {
      return frame.contentDocument;
    } catch {
      return null;
    }
  };
  const FRAMES = 'iframe, frame, object, embed';
  /** Whether an element is a frame of another site. */
  const isStranger = element => {
    if (!element?.matches(FRAMES)) return false;
    const inside = documentIn(element);
    // What it is to show may just be on its way.
    return !inside || (inside.URL === 'about:blank' && Boolean(element.src));
  };
  /** They may take the keyboard at any moment. */
  const hasStrangers = () => deepAll(FRAMES).some(isStranger);
  const deepRoots = () => {
    const roots = [document];
    // It grows while it is walked.
    for (const root of roots) {
      for (const element of root.querySelectorAll('*'))
        if (element.shadowRoot) roots.push(element.shadowRoot);
      for (const frame of root.querySelectorAll('iframe')) {
        const inside = documentIn(frame);
        if (inside) roots.push(inside);
      }
      if (root === document) roots.push(...closedRoots().filter(closed => !roots.includes(closed)));
    }
    return roots;
  };
  const deepAll = selector => deepRoots().flatMap(root => [...root.querySelectorAll(selector)]);
  const deepQuery = selector => {
    for (const root of deepRoots()) {
      const found = root.querySelector(selector);
      if (found) return found;
    }
    return null;
  };
  const deepActiveElement = () => {
    let element = document.activeElement;
    for (;;) {
      const inner =
        (element && shadowFor(element)?.activeElement) ||
        (element?.localName === 'iframe' && documentIn(element)?.activeElement);
      if (!inner) return element;
      element = inner;
    }
  };
  /** What a node stands in, also across the border of a shadow root or a frame. */
  const above = node => {
    if (node.assignedSlot) return node.assignedSlot;
    if (node.nodeType === Node.DOCUMENT_NODE) return node.defaultView?.frameElement ?? null;
    return node.parentNode ?? node.host ?? null;
  };
  /** The element around another one, also across the border of a shadow root. */
  const around = element => {
    let at = above(element);
    while (at?.host) at = above(at);
    return at?.nodeType === Node.ELEMENT_NODE ? at : null;
  };
  const isWithin = (root, node) => {
    for (let at = node; at; at = above(at)) if (at === root) return true;
    return false;
  };
  const hostsOf = roots => roots.slice(1).flatMap(root => root.host ?? []);
  const framesOf = roots => roots.slice(1).filter(root => !root.host);
  /** The element that has an index in the latest snapshot, but no copy of it, or the one that a selector names. */
  const findElement = ({ index, selector }) => {
    if (!Number.isInteger(index)) return selector ? deepQuery(selector) : null;
    const element = control()?.marked?.get(index);
    if (!element || element.isConnected) return element ?? null;
    return page.findRedrawn(element, index);
  };

  return {
    fail,
    normalize,
    control,
    openControl,
    shadowFor,
    documentIn,
    isStranger,
    hasStrangers,
    deepRoots,
    deepAll,
    deepActiveElement,
    above,
    around,
    isWithin,
    hostsOf,
    framesOf,
    findElement,
  };
};
