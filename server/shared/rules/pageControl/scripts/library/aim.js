// Where the mouse gets to an element, as people find it.
page => {
  /** In pixels: so far from its edge, an element is surely hit. */
  const EDGE = 6;
  const COVER_LENGTH = 60;
  const OWN_CLICKS = 'a[href], button, input, select, textarea, summary, [onclick], [role="button"]';

  /** Whether a click there would go to another control in the one that is meant, such as a button on a card. */
  const isOtherControl = (met, part, meant) => {
    const { listed } = page.control() ?? {};
    for (let at = met; at && at !== part; at = page.above(at)) {
      if (at !== meant && (at.matches?.(OWN_CLICKS) || listed?.has(at))) return true;
    }
    return false;
  };
  const innerCorner = frame => {
    const { x, y } = frame.getBoundingClientRect();
    return { x: x + frame.clientLeft, y: y + frame.clientTop };
  };
  /** What the mouse meets at a point, in whatever shadow root or frame. */
  const elementAt = ({ x, y }) => {
    let element = document.elementFromPoint(x, y);
    for (;;) {
      const frame = element?.localName === 'iframe' && page.documentIn(element);
      if (frame) {
        const corner = innerCorner(element);
        x -= corner.x;
        y -= corner.y;
      }
      const root = element && (page.shadowFor(element) ?? frame);
      let inner = root?.elementFromPoint?.(x, y);
      // A text that a host puts into its shadow root counts as the host.
      if (inner === element) inner = root?.elementsFromPoint?.(x, y).find(one => root.contains(one));
      if (!inner || inner === element) return element;
      element = inner;
    }
  };
  /** Where the page of an element begins in the window. */
  const cornerOf = element => {
    const corner = { x: 0, y: 0 };
    for (let inside = element.ownerDocument; inside !== document; ) {
      const frame = inside.defaultView?.frameElement;
      if (!frame) page.fail('ELEMENT_OFFSCREEN', '目标所在框架无法定位，请重新快照');
      const { x, y } = innerCorner(frame);
      corner.x += x;
      corner.y += y;
      inside = frame.ownerDocument;
    }
    return corner;
  };
  /** Its middle, and then where people would click who can't get there: links wrap, and labels have links in them. */
  const pointsOf = element => {
    const corner = cornerOf(element);
    const boxes = [element.getBoundingClientRect(), ...element.getClientRects()];
    return boxes
      .filter(({ width, height }) => width >= 1 && height >= 1)
      .flatMap(({ x, y, width, height }) => {
        const [across, down] = [width / 2, height / 2];
        const [beside, below] = [Math.min(across, EDGE), Math.min(down, EDGE)];
        return [
          [across, down],
          [beside, down],
          [width - beside, down],
          [across, below],
          [across, height - below],
        ].map(([right, under]) => ({ x: corner.x + x + right, y: corner.y + y + under }));
      });
  };
  const isInWindow = ({ x, y }) => x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;

  /** A point at which a click gets to an element, or else what is in the way, and the part of it that can be seen best. */
  const aimAt = element => {
    const parts = [element, ...page.drawnFor(element), ...page.listAround(element)];
    const part = parts.at(-1);
    const points = parts.flatMap(part => pointsOf(part).map(point => ({ part, point })));
    if (points.length === 0) return { part, obstacle: 'hidden' };
    const inWindow = points.filter(({ point }) => isInWindow(point));
    if (inWindow.length === 0) return { part, obstacle: 'window' };
    let reached = null;
    let cover = null;
    for (const { part, point } of inWindow) {
      const met = elementAt(point) ?? part;
      if (!page.isWithin(part, met)) {
        cover ??= met;
        continue;
      }
      reached ??= { part, point, met };
      if (!isOtherControl(met, part, element)) return { part, point, met };
    }
    return reached ?? { part, obstacle: 'cover', cover };
  };
  /** Says what lies over an element, by all that has come with it. */
  const tellCover = (element, cover) => {
    if (page.isStranger(cover))
      return '目标被另一网站的框架遮挡（如 Cookie 提示），只有用户能关闭它：请用户接管';
    let layer = cover;
    for (let at = cover; at && !page.isWithin(at, element); at = page.around(at)) layer = at;
    const name = (page.labelFor(cover) || page.labelFor(layer)).slice(0, COVER_LENGTH).trim();
    return name ? `目标被“${name}”遮挡，请处理遮挡后重试` : '目标被其他元素遮挡，请处理遮挡后重试';
  };

  return { aimAt, tellCover };
};
