// Whether a page is still what it was.
page => {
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

  const pageUrl = () =>
    /^https?:$/.test(location.protocol)
      ? location.origin + location.pathname
      : location.href.split(/[?#]/, 1)[0];
  /** Counts the changes of all that can be reached now: what comes later is watched once this is called again. */
  const watch = (roots = page.deepRoots()) => {
    const state = page.openControl();
    state.observer ??= new MutationObserver(() => {
      state.version++;
    });
    if (state.observer.takeRecords().length > 0) state.version++;
    state.observer.disconnect();
    for (const root of roots) {
      state.observer.observe(root.documentElement ?? root, {
        subtree: true,
        childList: true,
        characterData: true,
        attributeFilter: TOLD_ATTRIBUTES,
      });
    }
    state.watchedVersion = state.version;
    return state;
  };
  /** It stays the same as long as the page does. */
  const readToken = () => {
    const known = page.control();
    const isWatched = known?.observer && known.watchedVersion === known.version;
    const { version } = isWatched ? known : watch();
    return [version, pageUrl(), document.readyState].join('|');
  };
  const isSameList = (one, other) =>
    one?.length === other.length && one.every((member, index) => member === other[index]);
  /** The time since something goes on by itself. */
  const withoutAge = text => text.replace(/\d+ ?([a-z]+ ago\b|\p{L}+前)/giu, '');
  /** Whether an element that the snapshot has listed is still the one that is meant, and stands in the same record. */
  const isSameElement = (element, index, expected) => {
    const known = page.control()?.listed?.get(element);
    if (known && !page.isInSameRecord(element, known)) return false;
    if (known?.card && !page.isSameCard(element, known.card)) return false;
    if (expected === undefined || page.fingerprintFor(element, index) === expected) return true;
    if (known?.fingerprint !== expected) return false;
    const label = page.labelFor(element);
    // What tells a record, such as a link around all of it, also tells its price.
    const isSameName = () =>
      page.isSameSaid(page.piecesOf(known.label), page.piecesOf(label), page.control().records);
    const role = page.roleFor(element);
    // Many rows are no more than a few texts that can be clicked.
    const isRow = role === element.localName && element.children.length > 1;
    const isTelling = isRow || (known.record && !page.isSensitive(element) && role !== 'button');
    return withoutAge(label) === withoutAge(known.label) || Boolean(isTelling && isSameName());
  };
  /** Whether it is the very element of the latest snapshot, which the question was about, and still does the same. */
  const isSameAim = ({ expectedVersion, expectedFingerprint, index }) => {
    const { listed, listedVersion } = page.control();
    const element = Number.isInteger(index) && page.findElement({ index });
    const known = element && listed?.get(element);
    return (
      Boolean(known) &&
      Number.parseInt(expectedVersion, 10) >= listedVersion &&
      isSameElement(element, index, expectedFingerprint) &&
      withoutAge(page.purposeOf(element)) === withoutAge(known.purpose)
    );
  };
  /** Many pages never stand still: what changes beside the element that is meant doesn't matter. */
  const checkVersion = request => {
    const { expectedVersion: expected } = request;
    if (expected === undefined) return;
    const state = page.control();
    const roots = page.deepRoots();
    const isSame =
      state &&
      (String(state.version) === expected || isSameAim(request)) &&
      isSameList(state.shadowHosts, page.hostsOf(roots)) &&
      isSameList(state.frameDocuments, page.framesOf(roots));
    if (!isSame) page.fail('STALE_SNAPSHOT', '确认已过期：页面已变化，请重新快照');
  };
  const checkUrl = (expected, message = '页面已导航：请重新快照') => {
    if (expected && pageUrl() !== expected) page.fail('STALE_SNAPSHOT', message);
  };
  const checkFingerprint = (
    element,
    { index, expectedFingerprint: expected },
    message = '确认已过期：目标元素已变化，请重新快照',
  ) => {
    if (!isSameElement(element, index, expected)) page.fail('STALE_ELEMENT', message);
  };
  const checkTime = ({ beginBefore }) => {
    if (Date.now() > beginBefore) page.fail('PAGE_BUSY', '页面没有及时响应，操作未执行');
  };
  const checkEnabled = element => {
    if (page.isDisabled(element)) page.fail('ELEMENT_DISABLED', '目标元素已禁用，现在不能操作');
  };
  const checkNoCredential = element => {
    if (page.isCredential(element)) page.fail('CREDENTIALS_FORBIDDEN', '凭据字段只能由用户接管填写');
  };

  return {
    pageUrl,
    withoutAge,
    watch,
    readToken,
    isSameElement,
    checkVersion,
    checkUrl,
    checkFingerprint,
    checkTime,
    checkEnabled,
    checkNoCredential,
  };
};
