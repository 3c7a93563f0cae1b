// Where the mouse becomes a hand: many controls are nothing but that, also within a row that can be clicked itself.
page => {
  /** What has a hand in these belongs to them, as it does in the field of a list. */
  const WHOLE = 'a, button, label, summary, select';
  const LIST_FIELD = 'input[role="combobox"]';
  /** Such as the icons in the rows of a card. */
  const MOST_LEVELS = 3;
  /** No snapshot lists more. */
  const MOST_ROWS = 200;
  const PLAIN_NAME = /^[a-z][\w-]*$/i;

  const hasHand = element => Boolean(element) && getComputedStyle(element).cursor === 'pointer';
  const isOutermost = element => hasHand(element) && !hasHand(page.around(element));

  /** Finds an element in its root, and no other one. Browsers look at names first, which spares them most of the way. */
  const pathOf = element => {
    const steps = [];
    for (let at = element; at; at = at.parentElement) {
      const name = page.classesOf(at).find(name => PLAIN_NAME.test(name));
      const place = [...at.parentNode.children].indexOf(at) + 1;
      steps.unshift(`${name ? `.${name}` : '*'}:nth-child(${place})`);
    }
    steps[0] += ':not(* > *)';
    return steps.join(' > ');
  };
  /** Gives elements another cursor, whatever the page says. Of a style sheet that comes and goes, no page hears. */
  const changeCursor = (elements, changed) => {
    for (const [root, members] of Map.groupBy(elements, element => element.getRootNode())) {
      const sheet = new (root.ownerDocument ?? root).defaultView.CSSStyleSheet();
      sheet.replaceSync(`@layer { ${members.map(pathOf)} { cursor: progress !important } }`);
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
    const isRow = element =>
      holders.has(element) &&
      !element.closest(WHOLE) &&
      !element.querySelector(LIST_FIELD) &&
      (!text || page.isIn(element.textContent, text) || page.isIn(element.outerHTML, text));
    let found = all.filter(isOutermost);
    const own = new Set(found);
    const seen = new Set(found);
    const changed = new Map();
    try {
      for (let level = 1; level < MOST_LEVELS && seen.size < all.length; level++) {
        const rows = new Set(found.filter(isRow).slice(0, MOST_ROWS));
        if (rows.size === 0) break;
        changeCursor([...rows], changed);
        const given = all.filter(element => !seen.has(element) && isOutermost(element));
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
