// What a button outside of lists is about: many pages show one request after the other in the same place.
page => {
  const HEADING = 'h1, h2, h3, h4, h5, h6, legend, [role="heading"]';
  const CONTROL = 'a, button, label, nav, [role="button"], [role="tab"]';
  /** What is said there comes and goes while somebody fills in a form. */
  const HINT =
    '[role="alert"], [role="status"], [aria-live], [class*="hint"], [class*="help"], [class*="error"]';
  const OPENER = '[aria-expanded], [aria-haspopup], [aria-pressed]';
  /** Such a button only leads on, as from month to month, and is pressed several times. */
  const MOVE =
    /\b(next|prev|previous|back|forward|more|less|up|down|left|right|today|chevron|arrow|zoom|search)\b|^[+\-−<>‹›«»]+$|[上下]一|更多|返回|搜索/;
  /** What stands before it may be a state or a number. */
  const SENTENCE = /\p{L} \S*\p{L}|\p{Script=Han}{4}/u;
  const MOST_WORDS = 3;
  const MOST = 300;
  /** A part with more buttons and fields is no card. */
  const MOST_CONTROLS = 40;

  const isBefore = (node, element) =>
    Boolean(node.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING);
  const isClosing = button => /close|dismiss|关闭|^[×✕x]$/i.test(page.labelFor(button));
  /** Each button asks for those of the same parts, and some are large. */
  const controls = new WeakMap();
  const controlsIn = part => {
    if (!controls.has(part))
      controls.set(part, [...part.querySelectorAll(`button, [role="button"], ${page.FIELD}`)]);
    return controls.get(part);
  };
  /** Whether a part of the page belongs to buttons or fields of its own; a head only has one that closes all of it. */
  const isOthers = (part, element) =>
    !part.contains(element) && controlsIn(part).some(one => !isClosing(one));
  const isLeftOut = (node, element, form) =>
    node === form || node.matches(`${CONTROL}, ${HINT}`) || isOthers(node, element);
  /** What is said in a part of the page about an element; what somebody fills in there has words of its own. */
  const textsIn = (part, element, form, isMeant = () => true) => {
    if (part === form) return [];
    const said = page
      .sentencesIn(part, MOST, node => isLeftOut(node, element, form))
      .filter(({ text, within }) => page.saysSomething(text) && isMeant(within));
    return page.joinNames(said.map(({ text }) => text));
  };
  const headingOf = (part, element) => {
    const isOwn = one => {
      for (let at = one; at && at !== part; at = at.parentElement) if (isOthers(at, element)) return false;
      return isBefore(one, element) && page.isShown(one);
    };
    const heading = [...part.querySelectorAll(HEADING)].find(isOwn);
    return heading ? page.visibleText(heading) : '';
  };
  const firstWordsOf = (part, element, form) => {
    const said = textsIn(part, element, form, within => isBefore(within, element));
    const sentence = said.findIndex(text => SENTENCE.test(text));
    return said.slice(0, sentence < 0 ? MOST_WORDS : sentence + 1).join(', ');
  };
  /** Many cards have their title in a part of its own, in front of the one with the button. */
  const headOver = (body, form) => {
    const part = page.around(body);
    if (!part || part.localName === 'body' || controlsIn(part).length > MOST_CONTROLS) return null;
    const head = part.firstElementChild;
    const isHead = head && isBefore(head, body) && !isLeftOut(head, body, form);
    const title = isHead && (headingOf(head, body) || firstWordsOf(head, body, form));
    return title ? { head, title } : headOver(part, form);
  };
  const isChange = element => {
    const role = page.roleFor(element);
    const isButton = role === 'button' || (role === 'link' && page.isSensitive(element));
    const label = page.labelFor(element).toLowerCase();
    const isMove = MOVE.test(label) && !page.sensitiveWords.some(word => label.includes(word));
    return isButton && !isMove && !element.matches(OPENER);
  };
  /** The card or dialog in which a button stands that may change something, and what it is about. */
  const cardOf = element => {
    if (!isChange(element)) return null;
    const own = element.closest('form');
    const form = own?.querySelector(page.FIELD) ? own : null;
    for (let part = form ?? page.around(element); part; part = page.around(part)) {
      if (controlsIn(part).length > MOST_CONTROLS) return null;
      const heading = headingOf(part, element);
      const opening = heading || firstWordsOf(part, element, form);
      if (!opening) continue;
      // Only a number can count.
      const texts = /\p{Nd}/u.test(opening) ? [heading, ...textsIn(part, element, form)].filter(Boolean) : [];
      return { part, opening, texts, ...headOver(part, form) };
    }
    return null;
  };
  /** Whether a title is the same but for what counts. What is gone, such as a message, was none. */
  const isSameTitle = ({ part, head, title = '' }, now) => {
    const place = part.isConnected ? head : now?.head;
    const said = place ? page.textParts(place, MOST).flatMap(page.piecesOf) : [];
    const then = page.piecesOf(title);
    return said.length === 0 || page.isSameSaid(then, said) || page.isOnlyCounted(then, said);
  };
  /** Whether the card is still about the same; all else in there may change. */
  const isSameCard = (element, card) => {
    const now = cardOf(element);
    if (!isSameTitle(card, now)) return false;
    const said = now ? [now.opening, ...page.textParts(now.part, MOST)] : [];
    const isSame = page.isSameSaid(page.piecesOf(card.opening), said.flatMap(page.piecesOf));
    return isSame || Boolean(now && card.texts.length > 0 && page.hasCountedOn(card, card.texts, now.texts));
  };

  return { cardOf, isSameCard };
};
