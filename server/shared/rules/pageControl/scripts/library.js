// What all scripts in controlled pages share: the way through a page, into its shadow roots and frames, and what its
// elements are called there.
sensitiveWords => {
  const FORM_FIELDS = 'input, textarea, select';
  const EDITABLE_REGION = '[contenteditable]:not([contenteditable="false"])';
  const FIELD = `${FORM_FIELDS}, ${EDITABLE_REGION}`;
  const WITHOUT_TEXT = `script, style, noscript, ${FIELD}`;
  // Matches anywhere in a name and in any case; the dots let "cardnumber", "card-number" and
  // "cardNumber" all match.
  const CREDENTIAL_NAME =
    /password|passwd|secret|token|cvv|cvc|card.?number|one.?time.?code|密码|验证码|卡号/i;
  // Only changes of these attributes raise the version. The data-vnx-idx marks aren't among them,
  // so setting those doesn't make a snapshot stale.
  const TOLD_ATTRIBUTES = [
    'id',
    'class',
    'style',
    'hidden',
    'role',
    'aria-label',
    'aria-labelledby',
    'name',
    'type',
    'multiple',
    'disabled',
    'open',
    'selected',
    'href',
  ];
  // The cut label also goes into the fingerprint, so a change after the first 80 characters
  // doesn't show there.
  const LABEL_LENGTH = 80;

  /** Ends the script; who has run it is told the code and the words. */
  const fail = (code, message) => {
    // It throws, so nothing after a call of fail runs and callers need no return.
    throw Object.assign(new Error(message), { code });
  };
  const normalize = text =>
    String(text ?? '')
      .replace(/\s+/g, ' ')
      .trim();

  /** What is known of the page, until it navigates. */
  const control = () => window.__vnxBrowserControl ?? null;
  // Keeps a record that is already there, so that scripts run later go on with the same count and
  // observer.
  const openControl = () => {
    window.__vnxBrowserControl ??= { version: 0, observer: null };
    return window.__vnxBrowserControl;
  };

  // The way through the page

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
  // The document always comes first, which hostsOf and framesOf rely on when they skip one entry.
  // Each root found is searched in its turn, so nesting may go to any depth.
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
      // Closed roots can't be found from their hosts, so the recorded ones are added while the
      // document is walked, early enough to be searched themselves.
      if (root === document) roots.push(...closedRoots().filter(closed => !roots.includes(closed)));
    }
    return roots;
  };
  const deepAll = selector => deepRoots().flatMap(root => [...root.querySelectorAll(selector)]);
  // Goes root by root, not in the order seen on the page: a match in the document wins over one in
  // a shadow root or frame.
  const deepQuery = selector => {
    for (const root of deepRoots()) {
      const found = root.querySelector(selector);
      if (found) return found;
    }
    return null;
  };
  // A document names only the host or the frame when the focus is further inside, so this goes
  // down until nothing deeper has it.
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
  const hostsOf = roots => roots.slice(1).flatMap(root => root.host ?? []);
  const framesOf = roots => roots.slice(1).filter(root => !root.host);
  // Compares the members themselves and their order. A list that was never recorded is undefined
  // and counts as different.
  const isSameList = (one, other) =>
    one?.length === other.length && one.every((member, index) => member === other[index]);
  /** The element that has an index in the latest snapshot, or the one that a selector names. */
  const findElement = ({ index, selector }) => {
    // An integer index, 0 included, goes before a selector; with neither the answer is null.
    const wanted = Number.isInteger(index) ? `[data-vnx-idx="${index}"]` : selector;
    return wanted ? deepQuery(wanted) : null;
  };

  // What is seen

  const isShown = element => {
    const { width, height } = element.getBoundingClientRect();
    const { visibility, display } = getComputedStyle(element);
    return width >= 2 && height >= 2 && visibility !== 'hidden' && display !== 'none';
  };
  const visible = element =>
    Boolean(element) && !element.closest('script, style, noscript') && isShown(element);
  const childrenOf = node => {
    // Follows the page as it is drawn: a frame leads to its body, a slot to what is put into it or
    // else to its own content, and a host to its shadow root. A host's own children thus turn up
    // only through slots, and not twice.
    if (node.localName === 'iframe') return documentIn(node)?.body ? [documentIn(node).body] : [];
    const assigned = node.localName === 'slot' ? node.assignedNodes({ flatten: true }) : [];
    if (assigned.length > 0) return assigned;
    return (node.nodeType === Node.ELEMENT_NODE && shadowFor(node))?.childNodes ?? node.childNodes;
  };
  const isSilent = element => {
    if (element.matches(WITHOUT_TEXT)) return true;
    const { visibility, display } = getComputedStyle(element);
    return visibility === 'hidden' || display === 'none';
  };
  /** The texts below a node as they are read, until there are more letters than asked for. */
  const textParts = (root, enough = Number.POSITIVE_INFINITY) => {
    const parts = [];
    let length = 0;
    const walk = node => {
      for (const child of childrenOf(node)) {
        // Asked before each child, so the last text is kept whole. With enough = 10 and texts of
        // 8, 5 and 4 letters, the length goes from 0 to 9 to 15: the first two are taken, the
        // third isn't.
        if (length > enough) return;
        if (child.nodeType === Node.ELEMENT_NODE) {
          if (!isSilent(child)) walk(child);
        } else if (child.nodeType === Node.TEXT_NODE && child.parentElement) {
          const text = normalize(child.data);
          if (text) parts.push(text);
          length += text.length + 1;
        }
      }
    };
    // A root that is a field or lies in one gives no text, so what somebody has typed isn't read
    // out.
    if (!root.closest(WITHOUT_TEXT)) walk(root);
    return parts;
  };
  const visibleText = root => normalize(textParts(root).join(' '));

  // What elements are

  const labelFor = element => {
    const own = normalize(element.getAttribute('aria-label'));
    if (own) return own;
    // Splitting an empty string gives one empty id, which the filter takes away.
    const ids = normalize(element.getAttribute('aria-labelledby')).split(' ').filter(Boolean);
    // Ids count only within their own document or shadow root, so they are looked up there and not
    // in the outer document.
    const named = ids.map(id => element.getRootNode().getElementById?.(id)).filter(Boolean);
    const labels = [...(element.labels ?? [])];
    const isField = Boolean(element.closest(FIELD));
    // The word on a button isn't what somebody has filled in.
    const caption =
      /^(button|submit|reset)$/.test(element.type) && element.localName === 'input' && element.value;
    // The first name that isn't empty wins, from labels made for the element down to a picture's
    // alt text.
    return (
      normalize(named.map(visibleText).join(' ')) ||
      normalize(labels.map(visibleText).join(' ')) ||
      (!isField && visibleText(element)) ||
      normalize(caption || element.getAttribute('placeholder') || element.getAttribute('name')) ||
      normalize(element.title || element.alt || element.querySelector('img[alt]')?.alt)
    );
  };
  // A role given in the page goes before the tag. Otherwise a checkbox is "checkbox", a text field
  // "textbox", and an element without a rule of its own gets its tag, such as "div".
  const roleFor = element => {
    const { localName: tag, type } = element;
    const given = normalize(element.getAttribute('role')).toLowerCase();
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
  // Gives, for example, "input|text|Search|q|4". The number 4 and the string "4" come out alike,
  // and a missing index becomes NaN rather than 0. Any change of this form makes fingerprints
  // taken earlier fail in checkFingerprint.
  const fingerprintFor = (element, index) =>
    [
      element.localName,
      typeOf(element),
      shortLabel(element),
      element.getAttribute('name') ?? '',
      String(Number(index ?? Number.NaN)),
    ].join('|');
  // One sign is enough: the type, the autocomplete attribute or the name. The visible label isn't
  // considered.
  const isCredential = element =>
    typeOf(element) === 'password' ||
    /password|one-time-code/.test(element.getAttribute('autocomplete') ?? '') ||
    CREDENTIAL_NAME.test(element.getAttribute('name') ?? '');
  // The label is in lower case here, so sensitiveWords must be too, or they never match.
  const isSensitive = element => {
    const label = shortLabel(element).toLowerCase();
    const isButton = element.localName === 'button' || element.getAttribute('role') === 'button';
    return (
      sensitiveWords.some(word => label.includes(word)) ||
      typeOf(element) === 'submit' ||
      (isButton && Boolean(element.closest('form')))
    );
  };

  // Whether the page is still what it was

  const pageUrl = () =>
    /^https?:$/.test(location.protocol)
      ? location.origin + location.pathname
      : location.href.split(/[?#]/, 1)[0];
  /** Counts the changes of all that can be reached now: what comes later is watched once this is called again. */
  const watch = (roots = deepRoots()) => {
    const state = openControl();
    state.observer ??= new MutationObserver(() => {
      state.version++;
    });
    // Changes not yet reported would be lost with disconnect(), and the page would seem unchanged.
    // However many wait, they raise the version by one.
    if (state.observer.takeRecords().length > 0) state.version++;
    state.observer.disconnect();
    for (const root of roots) {
      // Observing a subtree stops at shadow roots and frames, so each root is observed by itself.
      // A shadow root has no documentElement and is passed as it is.
      state.observer.observe(root.documentElement ?? root, {
        subtree: true,
        childList: true,
        characterData: true,
        attributeFilter: TOLD_ATTRIBUTES,
      });
    }
    // While this equals version, readToken needn't walk the page again; after a change it calls
    // watch, which also takes in new roots.
    state.watchedVersion = state.version;
    return state;
  };
  /** It stays the same as long as the page does. */
  const readToken = () => {
    const known = control();
    const isWatched = known?.observer && known.watchedVersion === known.version;
    const { version } = isWatched ? known : watch();
    return [version, pageUrl(), document.readyState].join('|');
  };
  // Without an expected version nothing is checked. Otherwise it must be a string, since "3" is
  // compared strictly.
  const checkVersion = expected => {
    if (expected === undefined) return;
    const state = control();
    // Attaching a shadow root or loading another document into a frame isn't reported to the
    // observer, so the version alone wouldn't show it.
    const roots = deepRoots();
    const isSame =
      String(state?.version) === expected &&
      isSameList(state.shadowHosts, hostsOf(roots)) &&
      isSameList(state.frameDocuments, framesOf(roots));
    if (!isSame) fail('STALE_SNAPSHOT', '确认已过期：页面已变化，请重新快照');
  };
  const checkUrl = (expected, message = '页面已导航：请重新快照') => {
    // pageUrl leaves out the query and the fragment, so a change in those alone passes.
    if (expected && pageUrl() !== expected) fail('STALE_SNAPSHOT', message);
  };
  const checkFingerprint = (
    element,
    { index, expectedFingerprint: expected },
    message = '确认已过期：目标元素已变化，请重新快照',
  ) => {
    if (expected !== undefined && fingerprintFor(element, index) !== expected) fail('STALE_ELEMENT', message);
  };
  const checkNoCredential = element => {
    if (isCredential(element)) fail('CREDENTIALS_FORBIDDEN', '凭据字段只能由用户接管填写');
  };

  // Fields that take no text

  const DATES = {
    date: '2027-01-31',
    time: '09:30',
    'datetime-local': '2027-01-31T09:30',
    month: '2027-01',
    week: '2027-W05',
  };
  const tellChange = element => {
    element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
  };
  /** By the setter of all fields: frameworks give a field one of its own, and would miss the change. */
  const setValue = (field, value) => {
    // Starts above the field itself, to pass over a setter put on it. The field's own prototypes
    // are used because a field in a frame has other ones than this window. The field must be of a
    // kind that has a value.
    let prototype = Object.getPrototypeOf(field);
    while (!Object.hasOwn(prototype, 'value')) prototype = Object.getPrototypeOf(prototype);
    Object.getOwnPropertyDescriptor(prototype, 'value').set.call(field, value);
  };
  const choose = (select, text) => {
    const options = [...select.options].filter(option => !option.disabled);
    // A list with multiple choice takes one name per line: "A" and "B" on two lines choose both.
    const wanted = (select.multiple ? text.split(/\r?\n/) : [text]).map(normalize);
    // For each name an exact label goes first, then a value, then a label in any case.
    const chosen = wanted.map(
      name =>
        options.find(option => normalize(option.label) === name) ??
        options.find(option => option.value === name) ??
        options.find(option => normalize(option.label).toLowerCase() === name.toLowerCase()),
    );
    // Comes before any option is touched, so a wrong name leaves the choice as it was.
    if (chosen.includes(undefined)) {
      const names = options.map(option => normalize(option.label)).join('、');
      fail('INVALID_ACTION', `没有这个选项，可选：${names}`.slice(0, 500));
    }
    // Goes through the disabled options too: they are never among the chosen, so they lose their
    // selection.
    for (const option of select.options) option.selected = chosen.includes(option);
    tellChange(select);
  };
  /** Fills a list, a date and the like; answers whether the element was one. */
  const fillSpecial = (element, text) => {
    if (element.localName === 'select') {
      choose(element, text);
      return true;
    }
    const example = element.localName === 'input' && DATES[typeOf(element)];
    if (!example) return false;
    const before = element.value;
    setValue(element, text);
    // The browser empties such a field when the text has the wrong form, as "31.01.2027" in a
    // date. The old value is then put back and no event is sent. An empty text is allowed and
    // clears the field.
    if (text && element.value === '') {
      setValue(element, before);
      fail('INVALID_ACTION', `此字段的格式如 ${example}`);
    }
    tellChange(element);
    return true;
  };

  return {
    EDITABLE_REGION,
    FIELD,
    fail,
    normalize,
    shadowFor,
    documentIn,
    deepRoots,
    deepAll,
    deepActiveElement,
    hostsOf,
    framesOf,
    findElement,
    isShown,
    visible,
    textParts,
    visibleText,
    labelFor,
    shortLabel,
    roleFor,
    typeOf,
    fingerprintFor,
    isCredential,
    isSensitive,
    pageUrl,
    control,
    watch,
    readToken,
    checkVersion,
    checkUrl,
    checkFingerprint,
    checkNoCredential,
    tellChange,
    setValue,
    fillSpecial,
  };
};
