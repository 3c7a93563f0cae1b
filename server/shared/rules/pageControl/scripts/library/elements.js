// What the elements of a page are: snapshots tell it, and later scripts know them by it.
page => {
  const CREDENTIAL_NAME =
    /password|passwd|secret|token|cvv|cvc|card.?number|one.?time.?code|密码|验证码|卡号/i;
  const LABEL_LENGTH = 80;
  const BOX_ROLES = '[role="checkbox"], [role="radio"], [role="switch"]';

  const hasHand = element => Boolean(element) && getComputedStyle(element).cursor === 'pointer';
  /** Whether the mouse becomes a hand just there: what is inside of such an element has got it from there. */
  const hasOwnHand = element => hasHand(element) && !hasHand(page.around(element));
  const isBox = element => Boolean(element?.matches('input[type="checkbox"], input[type="radio"]'));
  const holdsOnlyBox = element => isBox(element.querySelector('input')) && !page.visibleText(element);
  /** What is drawn for a box: its label, or a switch behind it, as the box itself is hidden in many ways. */
  const drawnFor = element => {
    // What is a box by its role has another one in it for forms.
    if (!isBox(element) || element.parentElement?.closest(BOX_ROLES)) return [];
    const { labels, nextElementSibling: next, parentElement: around } = element;
    const drawn = hasHand(next) ? [next, ...(hasHand(around) && holdsOnlyBox(around) ? [around] : [])] : [];
    return [...(labels ?? []), ...drawn].filter(page.isShown);
  };
  /** The list that opens where the mouse is pressed, as its field may be hidden, or lie under what was chosen. */
  const listAround = element => {
    if (!element.matches('input[role="combobox"]')) return [];
    let at = page.around(element);
    while (at && !page.isShown(at)) at = page.around(at);
    return hasHand(at) ? [at] : [];
  };
  /** Whether an element is only drawn for a box, which is listed itself. */
  const isDrawnForBox = element => {
    const { previousElementSibling: previous } = element;
    return (
      isBox(element.closest('label')?.control) ||
      (isBox(previous) && !page.isShown(previous)) ||
      holdsOnlyBox(element)
    );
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
  const readLabel = element => {
    const own = page.normalize(element.getAttribute('aria-label'));
    if (own) return own;
    const ids = page.normalize(element.getAttribute('aria-labelledby')).split(' ').filter(Boolean);
    const named = ids.map(id => element.getRootNode().getElementById?.(id)).filter(Boolean);
    const labelsOf = field => page.normalize([...(field?.labels ?? [])].map(page.visibleText).join(' '));
    const isField = Boolean(element.closest(page.FIELD));
    // The word on a button isn't what somebody has filled in.
    const caption =
      /^(button|submit|reset)$/.test(element.type) && element.localName === 'input' && element.value;
    return (
      labelsOf(selectBehind(element)) ||
      page.normalize(named.map(page.visibleText).join(' ')) ||
      labelsOf(element) ||
      (isBox(element) &&
        !page.isShown(element) &&
        page.normalize(drawnFor(element).map(page.visibleText).join(' '))) ||
      (!isField && page.visibleText(element)) ||
      page.normalize(caption || element.getAttribute('placeholder') || element.getAttribute('name')) ||
      page.normalize(element.title || element.alt || element.querySelector('img[alt]')?.alt)
    );
  };
  /** It is asked for several times, and costs a walk through all that is in the element. */
  const labelFor = element => {
    page.labels ??= new WeakMap();
    const { labels } = page;
    if (!labels.has(element)) labels.set(element, readLabel(element));
    return labels.get(element);
  };
  const roleFor = element => {
    const { localName: tag, type } = element;
    const given = page.normalize(element.getAttribute('role')).toLowerCase();
    if (given) return given;
    if (tag === 'a') return 'link';
    if (tag === 'button' || ['button', 'submit', 'reset'].includes(type)) return 'button';
    if (tag === 'select') return 'combobox';
    const isText = tag === 'input' && !['checkbox', 'radio', 'file', 'range'].includes(type);
    if (tag === 'textarea' || element.isContentEditable || isText) return 'textbox';
    return tag === 'input' ? type || 'input' : tag;
  };
  const typeOf = element => String(element.type ?? '').toLowerCase();
  const shortLabel = element => labelFor(element).slice(0, LABEL_LENGTH);
  const fingerprintFor = (element, index) =>
    [
      element.localName,
      typeOf(element),
      shortLabel(element),
      element.getAttribute('name') ?? '',
      String(Number(index ?? Number.NaN)),
    ].join('|');
  /** What stands on an element, whole, and where it leads: what a user allows who is asked about it. */
  const purposeOf = element => {
    const links = [element.closest('a[href]'), ...element.querySelectorAll('a[href]')];
    const form = element.form ?? element.closest('form');
    const places = [
      ...links.map(link => link?.getAttribute('href')),
      form?.getAttribute('action'),
      element.getAttribute('formaction'),
    ];
    return JSON.stringify([labelFor(element), ...places]);
  };
  const isCredential = element =>
    typeOf(element) === 'password' ||
    // Lists in which one can search say so, to keep the browser from filling them.
    (element.getAttribute('role') !== 'combobox' &&
      /password|one-time-code/.test(element.getAttribute('autocomplete') ?? '')) ||
    CREDENTIAL_NAME.test(element.getAttribute('name') ?? '');
  const isSensitive = element => {
    const label = shortLabel(element).toLowerCase();
    const isButton = element.localName === 'button' || element.getAttribute('role') === 'button';
    return (
      page.sensitiveWords.some(word => label.includes(word)) ||
      typeOf(element) === 'submit' ||
      (isButton && Boolean(element.closest('form')))
    );
  };
  const isDisabled = element =>
    element.matches(':disabled') || Boolean(element.closest('[aria-disabled="true"], [inert]'));
  /** What can be seen of its state; what stands in fields is the user's. */
  const stateOf = element => {
    const is = name => element.getAttribute(`aria-${name}`) === 'true';
    const state = {
      // Elements that a page has defined may keep it to themselves.
      ticked: isBox(element) ? element.checked : is('checked') || element.checked === true,
      pressed: is('pressed'),
      selected: is('selected') || /^(page|step|location|date|time|true)$/.test(element.ariaCurrent),
      open: is('expanded') || (element.localName === 'summary' && element.parentElement.open === true),
      disabled: isDisabled(element),
    };
    return Object.fromEntries(Object.entries(state).filter(([, holds]) => holds));
  };

  return {
    hasOwnHand,
    drawnFor,
    listAround,
    isDrawnForBox,
    labelFor,
    shortLabel,
    roleFor,
    typeOf,
    fingerprintFor,
    purposeOf,
    isCredential,
    isSensitive,
    isDisabled,
    stateOf,
  };
};
