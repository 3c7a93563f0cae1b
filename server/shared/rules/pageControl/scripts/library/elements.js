// What the elements of a page are: snapshots tell it, and later scripts know them by it.
page => {
  const CREDENTIAL_NAME =
    /password|passwd|secret|token|cvv|cvc|card.?number|one.?time.?code|密码|验证码|卡号/i;
  const BOX_ROLES = '[role="checkbox"], [role="radio"], [role="switch"]';

  const isBox = element => Boolean(element?.matches('input[type="checkbox"], input[type="radio"]'));
  const holdsOnlyBox = element => isBox(element.querySelector('input')) && !page.visibleText(element);
  const isForOneBox = element => holdsOnlyBox(element) && element.querySelectorAll('input').length === 1;
  /** What is drawn for a box: its label, or a switch behind it, as the box itself is hidden in many ways. */
  const drawnFor = element => {
    // What is a box by its role has another one in it for forms.
    if (!isBox(element) || element.parentElement?.closest(BOX_ROLES)) return [];
    const { labels, nextElementSibling: next } = element;
    const drawn = page.hasHand(next) ? [next] : [];
    // Icons may stand beside what hides the box.
    for (let at = element.parentElement; page.hasHand(at) && isForOneBox(at); at = at.parentElement)
      drawn.push(at);
    return [...(labels ?? []), ...drawn].filter(page.isShown);
  };
  /** The list that opens where the mouse is pressed, as its field may be hidden, or lie under what was chosen. */
  const listAround = element => {
    if (!element.matches('input[role="combobox"]')) return [];
    let at = page.around(element);
    while (at && (!page.isShown(at) || page.hasHand(page.around(at)))) at = page.around(at);
    const isItsOwn = () => !page.isShown(element) && at?.querySelectorAll(page.FIELD).length === 1;
    return page.hasHand(at) || isItsOwn() ? [at] : [];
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
  const fingerprintFor = (element, index) =>
    [
      element.localName,
      typeOf(element),
      page.shortLabel(element),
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
    return JSON.stringify([page.labelFor(element), ...places]);
  };
  const isCredential = element =>
    typeOf(element) === 'password' ||
    // Lists in which one can search say so, to keep the browser from filling them.
    (element.getAttribute('role') !== 'combobox' &&
      /password|one-time-code/.test(element.getAttribute('autocomplete') ?? '')) ||
    CREDENTIAL_NAME.test(element.getAttribute('name') ?? '');
  const isSensitive = element => {
    const label = page.shorten(page.wordsOn(element)).toLowerCase();
    const isButton = element.localName === 'button' || element.getAttribute('role') === 'button';
    return (
      page.sensitiveWords.some(word => label.includes(word)) ||
      typeOf(element) === 'submit' ||
      (isButton && Boolean(element.closest('form')))
    );
  };
  const LINK = 'a[href]:not([href="#"], [href=""], [href^="javascript:"])';
  /** In pixels: what is larger isn't an icon. */
  const LARGEST_ICON = 64;
  /** Whether it is a button without words, of which nobody knows what it does. */
  const isUnnamed = element => {
    if (page.isNamed(element) || element.matches(`${LINK}, ${page.FIELD}`)) return false;
    const { width, height } = element.getBoundingClientRect();
    const isIcon = !element.hasAttribute('role') && Math.max(width, height) <= LARGEST_ICON;
    return roleFor(element) === 'button' || isIcon;
  };
  const isDisabled = element =>
    element.matches(':disabled') || Boolean(element.closest('[aria-disabled="true"], [inert]'));
  /** What can be seen of its state; what stands in fields is the user's. */
  const stateOf = element => {
    const is = name => element.getAttribute(`aria-${name}`) === 'true';
    // Some component sets leave the box of a switch as it was.
    const isTold = isBox(element) && !element.matches('[role="switch"][aria-checked]');
    const state = {
      // Elements that a page has defined may keep it to themselves.
      ticked: isTold ? element.checked : is('checked') || (!isBox(element) && element.checked === true),
      pressed: is('pressed'),
      selected: is('selected') || /^(page|step|location|date|time|true)$/.test(element.ariaCurrent),
      open: is('expanded') || (element.localName === 'summary' && element.parentElement.open === true),
      disabled: isDisabled(element),
    };
    return Object.fromEntries(Object.entries(state).filter(([, holds]) => holds));
  };

  return {
    isBox,
    drawnFor,
    listAround,
    isDrawnForBox,
    roleFor,
    typeOf,
    fingerprintFor,
    purposeOf,
    isCredential,
    isSensitive,
    isUnnamed,
    isDisabled,
    stateOf,
  };
};
