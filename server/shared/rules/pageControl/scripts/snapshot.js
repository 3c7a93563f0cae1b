// Lists what can be operated in a page, and marks it so that later scripts find it again.
(page, request) => {
  const MOST = 200;
  const ROLES = [
    'button',
    'link',
    'checkbox',
    'radio',
    'switch',
    'tab',
    'option',
    'menuitem',
    'menuitemcheckbox',
    'menuitemradio',
    'treeitem',
    'combobox',
    'textbox',
    'searchbox',
    'slider',
    'spinbutton',
  ];
  const CONTROLS = [
    'a, button, input, textarea, select, summary, [onclick]',
    page.EDITABLE_REGION,
    ...ROLES.map(role => `[role="${role}"]`),
  ].join(', ');
  const holdsOwnControl = element =>
    Boolean(page.shadowFor(element)?.querySelector('a, button, input, textarea, select'));
  const isFocusable = element => element?.matches('[tabindex="0"]:not([role], td, th)');
  const isInPopup = ({ parentElement }) =>
    /absolute|fixed/.test(parentElement && getComputedStyle(parentElement).position);
  /** The choices of some lists can only be told by the keyboard, which gets to each of them. */
  const isChoice = element =>
    isFocusable(element) &&
    (isFocusable(element.nextElementSibling) ||
      isFocusable(element.previousElementSibling) ||
      isInPopup(element));
  /** What a page has defined as a control may keep its role to itself. */
  const isDefinedSo = ({ localName }) =>
    localName.includes('-') && customElements.get(localName)?.formAssociated === true;
  /** Many controls are nothing but an element under which the mouse becomes a hand, with all that is in it. */
  const isControl = element =>
    element.matches(CONTROLS) ||
    ((isDefinedSo(element) || hands.has(element) || isChoice(element)) &&
      !page.isDrawnForBox(element) &&
      !holdsOwnControl(element));
  /** What takes the keys for an editor, or for a list in which nothing was chosen, may be too small to be seen. */
  const takesKeys = element =>
    Boolean(element.editContext) ||
    ((element.localName === 'textarea' || page.listAround(element).length > 0) &&
      element.checkVisibility({ visibilityProperty: true }));

  const wantedText = page.normalize(request.text);
  const wantedRole = page.normalize(request.role).toLowerCase();
  const roots = page.deepRoots();
  const hands = page.findHands(roots, wantedText);
  const state = page.watch(roots);
  state.shadowHosts = page.hostsOf(roots);
  state.frameDocuments = page.framesOf(roots);
  state.listedVersion = state.version;
  state.listedAt = Date.now();
  state.marked = new Map();
  state.listed = new WeakMap();
  const elements = [];
  let hasMore = false;
  const isAskedFor = element =>
    page.isIn(page.shortLabel(element), wantedText) || page.isIn(page.recordText(element), wantedText);
  const list = (element, index, isHidden) => {
    const text = page.shortLabel(element);
    const role = page.roleFor(element);
    if (wantedRole && role !== wantedRole) return;
    if (wantedText && !isAskedFor(element)) return;
    hasMore = elements.length === MOST;
    if (hasMore) return;
    const type = page.typeOf(element);
    const isFile = element.localName === 'input' && type === 'file';
    const fingerprint = page.fingerprintFor(element, index);
    element.setAttribute('data-vnx-idx', index);
    element.setAttribute('data-vnx-fingerprint', fingerprint);
    state.marked.set(index, element);
    state.listed.set(element, {
      fingerprint,
      label: page.labelFor(element),
      purpose: page.purposeOf(element),
    });
    elements.push({
      i: index,
      tag: element.localName,
      type,
      text,
      role,
      inForm: Boolean(element.closest('form')),
      credential: page.isCredential(element),
      sensitive: page.isSensitive(element) || (Boolean(request.isWary) && page.isUnnamed(element)),
      editable: element.isContentEditable,
      multiple: isFile && element.multiple,
      hidden: isHidden,
      uploadOnly: isHidden && isFile,
      inShadow: element.getRootNode() !== element.ownerDocument,
      inFrame: element.ownerDocument !== document,
      ...page.stateOf(element),
      fingerprint,
    });
  };

  // A mark that stayed would have a hidden element answer for the one that has its number now.
  for (const root of roots) {
    for (const marked of root.querySelectorAll('[data-vnx-idx]')) {
      marked.removeAttribute('data-vnx-idx');
      marked.removeAttribute('data-vnx-fingerprint');
    }
  }
  let next = 0;
  /** Only for who asks for their text: they would fill any other snapshot. */
  const cells = [];
  const asksForCell = element =>
    wantedText && element.matches(page.CELLS) && page.isIn(element.textContent, wantedText);
  for (const root of roots) {
    for (const element of root.querySelectorAll('*')) {
      if (hasMore) break;
      if (!isControl(element)) {
        if (asksForCell(element)) cells.push(element);
        continue;
      }
      const isHidden = !page.isShown(element) && page.drawnFor(element).length === 0 && !takesKeys(element);
      const isUpload = request.withUploads && element.localName === 'input' && element.type === 'file';
      if (isHidden && !isUpload) continue;
      list(element, next, isHidden);
      next++;
    }
  }
  const found = [...state.marked.values()];
  for (const cell of cells) {
    if (!page.isShown(cell) || found.some(element => cell.contains(element))) continue;
    list(cell, next, false);
    next++;
  }

  page.noteRecords(elements);
  // Without this, the page of an error looks like any other.
  const status = performance.getEntriesByType('navigation')[0]?.responseStatus;
  return {
    url: page.pageUrl(),
    title: document.title,
    version: String(state.version),
    ...(status >= 400 && { status }),
    ...(hasMore && { has_more: true }),
    elements,
  };
};
