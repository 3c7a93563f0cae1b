// What elements are called: by their words, or else by the icon that they show.
page => {
  const LABEL_LENGTH = 80;
  /** Classes that say how an icon looks, but not what it shows. */
  const LOOKS =
    /--|icon$|^(css|sc|jss|btn|button)(-|$)|^(.+-)?(\d*x?[lsm]|\d+(px|x)?|fw|spin|fontsize\w*|solid|regular|light|thin|brands|root|notranslate)$/i;

  /** Whether there is a letter or a number: many icons are signs of a font of their own. */
  const saysSomething = words => /[\p{L}\p{N}]/u.test(words);
  const classesOf = element => (element.getAttribute('class') ?? '').split(/\s+/).filter(Boolean);
  /** Icons have a class for their set and one for what they show, such as `fa fa-trash` or `trash icon`. */
  const iconName = icon => {
    // Some sets name what they draw for tests alone.
    if (icon.matches('svg') && icon.dataset.testid) return icon.dataset.testid;
    const all = classesOf(icon);
    const names = all.filter(name => !LOOKS.test(name));
    const isOfSet = name => all.some(set => name.startsWith(`${set}-`));
    const name = names.find(isOfSet) ?? names.find(name => /(^|-)icon-/.test(name));
    if (name || !(icon.matches('i, svg') || all.includes('icon'))) return name ?? '';
    return names.find(name => name.includes('-')) ?? names.join(' ');
  };
  const iconIn = element => {
    // The classes of a button may say no more than that there is an icon on it.
    const icons = [...element.querySelectorAll('i, svg, span'), element];
    return icons.map(iconName).find(Boolean) ?? '';
  };
  const nameOfIcon = element => {
    const inside = element.querySelector('[aria-label], [title], svg title');
    const name = inside?.getAttribute('aria-label') || inside?.title || inside?.textContent;
    return page.normalize(element.title || name);
  };

  /** The select in whose place a list was drawn, which has its label. */
  const selectBehind = element => {
    if (element.getAttribute('role') !== 'combobox') return null;
    const isHidden = other => other?.localName === 'select' && !page.isShown(other);
    for (let at = element, steps = 0; at && steps < 3; at = at.parentElement, steps++) {
      if (isHidden(at.previousElementSibling)) return at.previousElementSibling;
    }
    const inside = element.querySelector('select');
    return isHidden(inside) ? inside : null;
  };
  const labelsOf = field => page.normalize([...(field?.labels ?? [])].map(page.visibleText).join(' '));
  /** What its author has called it, whatever stands in it. */
  const givenName = element => {
    const own = page.normalize(element.getAttribute('aria-label'));
    if (own) return own;
    const ids = page.normalize(element.getAttribute('aria-labelledby')).split(' ').filter(Boolean);
    const named = ids.map(id => element.getRootNode().getElementById?.(id)).filter(Boolean);
    return (
      labelsOf(selectBehind(element)) ||
      page.normalize(named.map(page.visibleText).join(' ')) ||
      labelsOf(element)
    );
  };
  const readWords = element => {
    const isField = Boolean(element.closest(page.FIELD));
    // The word on a button isn't what somebody has filled in.
    const caption =
      /^(button|submit|reset)$/.test(element.type) && element.localName === 'input' && element.value;
    return (
      givenName(element) ||
      (page.isBox(element) &&
        !page.isShown(element) &&
        page.normalize(page.drawnFor(element).map(page.visibleText).join(' '))) ||
      (!isField && page.visibleText(element)) ||
      page.normalize(caption || element.getAttribute('placeholder') || element.getAttribute('name')) ||
      page.normalize(element.title || element.alt || element.querySelector('img[alt]')?.alt)
    );
  };
  /** It is asked for several times, and costs a walk through all that is in the element. */
  const wordsOn = element => {
    page.labels ??= new WeakMap();
    const { labels } = page;
    if (!labels.has(element)) labels.set(element, readWords(element));
    return labels.get(element);
  };
  /** Whether it says what it is; an icon and its class don't. */
  const isNamed = element => saysSomething(wordsOn(element) + nameOfIcon(element));
  const labelFor = element => {
    const words = wordsOn(element);
    if (saysSomething(words) || element.closest(page.FIELD)) return words;
    return nameOfIcon(element) || iconIn(element) || words;
  };
  const shorten = label => label.slice(0, LABEL_LENGTH);
  const shortLabel = element => shorten(labelFor(element));

  return { saysSomething, classesOf, givenName, wordsOn, isNamed, labelFor, shorten, shortLabel };
};
