// Where the mouse becomes a hand: many controls are nothing but that, also within a row that can be clicked itself.
page => {
  /** What has a hand in these belongs to them, as it does in the field of a list. */
  const WHOLE = 'a, button, label, summary, select';
  const LIST_FIELD = 'input[role="combobox"]';
  /** Such as the icons in the rows of a card. */
  const MOST_LEVELS = 3;
  /** No snapshot lists more. */
  const MOST_ROWS = 200;

  const hasHand = element => Boolean(element) && getComputedStyle(element).cursor === 'pointer';

  /** Finds elements in their root, and no others: neighbours at once, and by their names, which browsers look at first. */
  const pathsTo = elements =>
    [...Map.groupBy(elements, ({ parentNode }) => parentNode)].flatMap(([parent, members]) => {
      const path = parent.localName && pathsTo([parent]);
      const runs = [];
      for (const [place, child] of [...parent.children].entries()) {
        if (!members.includes(child)) continue;
        const name = CSS.escape(child.localName);
        const last = runs.at(-1);
        if (last?.name === name && last.end === place) last.end++;
        else runs.push({ name, start: place + 1, end: place + 1 });
      }
      return runs.map(({ name, start, end }) => {
        const run = `${name}:nth-child(n + ${start}):nth-child(-n + ${end})`;
        return path ? `${path} > ${run}` : `${run}:not(* > *)`;
      });
    });
  /** Gives elements another cursor, whatever the page says. Of a style sheet that comes and goes, no page hears. */
  const changeCursor = (elements, changed) => {
    for (const [root, members] of Map.groupBy(elements, element => element.getRootNode())) {
      const sheet = new (root.ownerDocument ?? root).defaultView.CSSStyleSheet();
      sheet.replaceSync(`@layer { ${pathsTo(members)} { cursor: progress !important } }`);
      const before = [...root.adoptedStyleSheets];
      if (!changed.has(root)) changed.set(root, before);
      root.adoptedStyleSheets = [...before, sheet];
    }
  };

  /** Whether the page has given a hand to all that is in a row, whatever that does. */
  const isForAll = ({ children }, given) =>
    children.length > 1 &&
    [...children].every(child => given.includes(child)) &&
    [...children].some(page.visibleText);
  /** What only wraps the words or the icon of a row is the same control. */
  const isAllOf = (row, element) => {
    for (let at = element; at !== row; at = page.around(at)) {
      if ([...at.parentNode.children].some(other => other !== at && page.isShown(other))) return false;
    }
    return page.visibleText(element) === page.visibleText(row);
  };

  /**
   * The elements to which the page has given a hand; all else in them has only got it from there. For who looks for a text,
   * only rows that may have it are looked into.
   */
  const findHands = (roots, text) => {
    const all = roots.flatMap(root => [...root.querySelectorAll('*')]).filter(hasHand);
    const holders = new Set(all.map(page.around));
    const listOutermost = () => {
      const hands = new Set(all.filter(hasHand));
      return [...hands].filter(element => !hands.has(page.around(element)));
    };
    const isRow = element =>
      holders.has(element) &&
      !element.closest(WHOLE) &&
      !element.querySelector(LIST_FIELD) &&
      (!text || page.isIn(element.textContent, text) || page.isIn(element.outerHTML, text));
    let found = listOutermost();
    const own = new Set(found);
    const seen = new Set(found);
    const changed = new Map();
    try {
      for (let level = 1; level < MOST_LEVELS && seen.size < all.length; level++) {
        const rows = new Set(found.filter(isRow).slice(0, MOST_ROWS));
        if (rows.size === 0) break;
        changeCursor([...rows], changed);
        const given = listOutermost().filter(element => !seen.has(element));
        found = [];
        const rowOf = element => {
          let at = element;
          while (!rows.has(at)) at = page.around(at);
          return at;
        };
        for (const [row, members] of Map.groupBy(given, rowOf)) {
          for (const element of members) seen.add(element);
          if (isForAll(row, members)) continue;
          for (const element of members) if (!isAllOf(row, element)) own.add(element);
          found.push(...members);
        }
      }
    } catch {
      // Some pages have put something else in the place of what browsers bring: there, rows are listed alone.
    } finally {
      for (const [root, before] of changed) root.adoptedStyleSheets = before;
    }
    return own;
  };

  return { hasHand, findHands };
};
