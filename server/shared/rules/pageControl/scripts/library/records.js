// The records of a page, such as the rows of a table: lists that are redrawn hand their elements on to other records.
page => {
  // A row with others in it lays out the page.
  const RECORD = 'tr:not(:has(tr)), li, article, [role="row"], [role="listitem"], [role="article"]';
  const HEAD = 'thead tr, tr:not(:has(td)), [role="row"]:has([role="columnheader"])';
  const CELLS = 'td, th, [role="cell"], [role="gridcell"], [role="columnheader"], [role="rowheader"]';
  const CHOICES = '[role="listbox"], [role="menu"]';
  const CHOICE = '[role="option"], [role^="menuitem"]';
  /** What begins one of these is about nothing beside it, and news are about neither. */
  const LISTS =
    'table, ul, ol, [role="grid"], [role="table"], [role="list"], [role="listbox"], [role="status"], [aria-live]';
  /** As much of a record as tells it from the others. */
  const TOLD_LENGTH = 300;
  const NAME_LENGTH = 60;
  /** What has more controls of a kind is a part of the page. */
  const MOST_ALIKE = 20;
  /** From such a list to what it belongs to. */
  const FARTHEST = 6;
  /** Thousands of rows may begin with the same word. */
  const MOST_COMPARED = 300;

  const shapeOf = element => String([...element.children].map(({ localName }) => localName));
  /** Rows have a class in common, or are built alike: what is unread or selected has further classes. */
  const isOfAKind = (one, other) => {
    const classes = page.classesOf(one);
    const others = page.classesOf(other);
    const isSameClass = String(classes) === String(others) || classes.some(name => others.includes(name));
    return one.localName === other.localName && (isSameClass || shapeOf(one) === shapeOf(other));
  };
  /** A heading or a line may stand between two rows. */
  const neighboursOf = ({ nextElementSibling: next, previousElementSibling: previous }) =>
    [next, previous, next?.nextElementSibling, previous?.previousElementSibling].filter(Boolean);
  /** What only wraps a control says nothing that would tell it from others, such as in a list of what can be done. */
  const isBare = ({ textContent: text }, { textContent: own }) =>
    text.length < own.length + TOLD_LENGTH && page.normalize(text) === page.normalize(own);
  /** Lists are also made of elements that don't say so: then one beside it has the same control in it. */
  const isOneOfMany = (record, meant) => {
    let element = meant;
    // Of a control in a shadow root, the list knows the host.
    while (element && element.getRootNode() !== record.getRootNode()) element = element.getRootNode().host;
    if (!element || element === record) return false;
    const label = page.shortLabel(element);
    const isListed = neighboursOf(record).some(other => {
      if (!isOfAKind(record, other) || other.matches('[role="listbox"]')) return false;
      const controls = other.getElementsByTagName(element.localName);
      const hasIt =
        controls.length <= MOST_ALIKE && [...controls].some(one => page.shortLabel(one) === label);
      // Lists of choices that were closed stay beside the one that is open.
      const isClosedList = () => other.querySelector(CHOICES) && page.textParts(other, 1).length === 0;
      return hasIt && !isClosedList();
    });
    return isListed && !isBare(record, element);
  };
  /** The record in which an element stands. A list of what can be done with it may stand in there. */
  const recordOf = element => {
    let bare = null;
    let left = FARTHEST;
    for (let at = element; at && left > 0; at = page.above(at)) {
      if (at.nodeType === Node.DOCUMENT_NODE) break;
      if (at.nodeType !== Node.ELEMENT_NODE) continue;
      if (bare) left--;
      const isRecord = at.matches(RECORD) && !at.matches(HEAD);
      if (isRecord && !bare && (at === element || !isBare(at, element))) return at;
      if (at !== element && isOneOfMany(at, element)) return at;
      if (isRecord && bare && page.isSensitive(element)) return at;
      if (isRecord) bare ??= at;
    }
    return bare;
  };
  /** Grids with fixed columns draw a row in several parts, side by side. */
  const partsOf = record => {
    const number = record.getAttribute('aria-rowindex');
    const grid = number && record.closest('[role="grid"], [role="treegrid"]');
    if (!grid) return [record];
    const top = record.getBoundingClientRect().top;
    const isBeside = part => Math.abs(part.getBoundingClientRect().top - top) < 1;
    return [...grid.querySelectorAll(`[role="row"][aria-rowindex="${number}"]`)].filter(isBeside);
  };
  const sentencesOf = record => {
    page.sentences ??= new WeakMap();
    const { sentences } = page;
    if (!sentences.has(record)) {
      // Of a tree, each branch speaks for itself, and what a field suggests comes and goes.
      const isOther = node => node.matches(`${RECORD}, [role="listbox"]`);
      const said = partsOf(record).flatMap(part => page.sentencesIn(part, TOLD_LENGTH, isOther));
      sentences.set(record, said);
    }
    return sentences.get(record);
  };
  /** Forgets what was read, as the page may say something else by now. */
  const readAnew = () => Object.assign(page, { labels: null, sentences: null });
  /** What a record says, in pieces that change on their own; what can be done with it may change, too. */
  const wordsOf = record => {
    const said = sentencesOf(record);
    const telling = said.filter(({ within }) => !within.closest?.('button, [role="button"]'));
    return (telling.length > 0 ? telling : said).flatMap(({ text }) => page.piecesOf(text));
  };
  /** A form may be a list, too: there, what is said of a field changes as that is filled in. */
  const tellingOf = (record, element) => {
    const words = wordsOf(record);
    const isForm = record.querySelector(page.FIELD) && !isOneOfMany(record, element);
    return isForm ? words.slice(0, words.findIndex(piece => /\p{L}/u.test(piece)) + 1) : words;
  };

  const recordText = element => {
    const record = recordOf(element);
    return record
      ? sentencesOf(record)
          .map(({ text }) => text)
          .join(' ')
      : '';
  };

  const countKept = (then, now) => then.filter(words => now.includes(words)).length;
  /** Whether only a clock or a counter runs on in a record. In a list that moves on, records say what others have said. */
  const hasCountedThere = (known, now) => {
    const { words: then, seen } = known;
    // In front, a longer number is that of the record.
    if (/^\d{3,}$/.test(then[0]) && now[0] !== then[0]) return false;
    const said = String(now);
    const around = neighboursOf(known.record).map(wordsOf).map(String);
    const hasMoved = () => around.includes(seen.said) || seen.around.includes(said);
    known.isMoving ||= Boolean(seen && seen.said !== said && hasMoved());
    known.seen = { said, around };
    return !known.isMoving && page.hasCountedOn(known, then, now);
  };
  /** Whether an element still stands in the record in which the snapshot has seen it. */
  const isInSameRecord = (element, known) => {
    const { record, words: then } = known;
    if (!record || then.length === 0) return true;
    if (!record.isConnected || !page.isWithin(record, element)) return false;
    const now = wordsOf(record);
    if (String(now) === String(then)) return true;
    const others = page.control().records.filter(other => other !== then);
    if (!page.isSameSaid(then, now, others)) return hasCountedThere(known, now);
    // Others may differ in their prices alone: then it is the one that has kept most.
    const kept = countKept(then, now);
    const hasCome = others.some(other => countKept(other, now) > kept && page.isSameSaid(other, now));
    const hasGone = () =>
      [...record.getRootNode().querySelectorAll(record.localName)]
        .filter(other => !other.contains(record) && other.textContent.includes(then[0]))
        .slice(0, MOST_COMPARED)
        .map(wordsOf)
        .some(other => countKept(then, other) > kept && page.isSameSaid(then, other));
    return !hasCome && !hasGone();
  };

  /** Names the record of an element, where its own label doesn't do that. */
  const recordName = (element, record, label, isRepeated) => {
    if (!record || element.contains(record)) return '';
    const sentences = sentencesOf(record);
    if (!isRepeated && label.includes(sentences[0]?.text ?? '')) return '';
    const { listed } = page.control();
    const isInControl = ({ within }) => {
      for (let at = within; at && at !== record && !at.matches?.(RECORD); at = page.above(at)) {
        if (listed.has(at) || at.matches?.('a, button, [role="button"]')) return true;
      }
      return false;
    };
    const others = sentences.filter(({ within }) => !page.isWithin(element, within));
    // What opens a record may be its name; the others say what can be done with it, or are the days of a calendar.
    const isLead = place => isRepeated && place === 0 && !element.matches(CELLS);
    const telling = others.filter((other, place) => isLead(place) || !isInControl(other));
    const name = telling
      .map(({ text }) => text)
      .filter(page.saysSomething)
      .join(', ');
    return name.slice(0, NAME_LENGTH).trim();
  };

  /** Some sets draw a list only for the eyes, beside one that says what it is and can't be seen. */
  const listOf = element => {
    for (let at = element; at; at = page.around(at)) {
      if (at.matches(CHOICES)) return element.matches(CHOICE) ? at : null;
      const beside = at.previousElementSibling;
      if (beside?.matches('[role="listbox"]') && !page.isShown(beside)) return beside;
    }
    return null;
  };
  /** A list is opened by a field, which may be named in its place. */
  const listName = list => {
    const fields = list.id ? [...list.getRootNode().querySelectorAll('[aria-controls], [aria-owns]')] : [];
    const isItsOwn = field =>
      ['aria-controls', 'aria-owns'].some(name => field.getAttribute(name)?.split(' ').includes(list.id));
    return [list, ...fields.filter(isItsOwn)].map(page.givenName).find(Boolean) ?? '';
  };
  /** What the parts of the page begin with that hold one of these each, such as the months of a calendar. */
  const partNames = elements => {
    if (elements.length > MOST_ALIKE) return [];
    const names = elements.map(element => {
      const list = listOf(element);
      if (list) return listName(list);
      if (element.matches(CHOICE)) return '';
      const others = elements.filter(other => other !== element);
      let part = element;
      for (let at = element; at && !others.some(other => page.isWithin(at, other)); at = page.around(at))
        part = at;
      const isElsewhere = node => node.matches(LISTS) && !page.isWithin(node, element);
      const [first] = page
        .sentencesIn(part, NAME_LENGTH, isElsewhere)
        .filter(({ text, within }) => /\p{L}/u.test(text) && !page.isWithin(element, within));
      return first?.text ?? '';
    });
    const told = names.map(name => name.slice(0, NAME_LENGTH).trim());
    return new Set(told).size === told.length ? told : [];
  };

  /** Notes to which records the elements of a snapshot belong, and names them where that tells elements apart. */
  const noteRecords = elements => {
    const { listed, marked } = page.control();
    const records = new Map();
    for (const alike of Object.values(Object.groupBy(elements, ({ text }) => text))) {
      const names = alike.map(({ i, text }) => {
        const element = marked.get(i);
        const record = recordOf(element);
        const isRepeated = alike.length > 1 || text === '' || Boolean(record && isOneOfMany(record, element));
        if (record && !records.has(record)) records.set(record, tellingOf(record, element));
        const card = record ? null : page.cardOf(element);
        Object.assign(listed.get(element), { record, words: records.get(record), card });
        const asked =
          card && (page.isSensitive(element) || !page.isNamed(element))
            ? card.opening.slice(0, NAME_LENGTH).trim()
            : '';
        return recordName(element, record, text, isRepeated) || asked;
      });
      const isTold = alike.length === 1 || new Set(names).size > 1;
      const told = isTold ? names : partNames(alike.map(({ i }) => marked.get(i)));
      for (const [place, name] of told.entries()) {
        if (!name) continue;
        alike[place].in = name;
        listed.get(marked.get(alike[place].i)).name = name;
      }
    }
    page.control().records = [...records.values()];
  };

  /** Some pages draw all anew each second: then what is meant is what says and does the same, if there is only one. */
  const findRedrawn = (gone, index) => {
    const { listed, marked, records } = page.control();
    const then = listed.get(gone);
    const text = gone.textContent;
    const others = records.filter(other => other !== then.words);
    const isSame = one =>
      one.textContent === text &&
      !listed.has(one) &&
      page.fingerprintFor(one, index) === then.fingerprint &&
      page.purposeOf(one) === then.purpose;
    const isMeant = words =>
      page.isSameSaid(then.words, words, others) || page.isOnlyCounted(then.words, words);
    const isThere = ({ record }) =>
      record && then.record ? isMeant(wordsOf(record)) : !record === !then.record;
    const alike = page
      .deepAll(gone.localName)
      .filter(isSame)
      .map(element => ({ element, record: recordOf(element) }))
      .filter(isThere);
    const keptIn = ({ record }) => (record ? countKept(then.words, wordsOf(record)) : 0);
    const most = Math.max(...alike.map(keptIn));
    const found = alike.filter(one => keptIn(one) === most);
    if (found.length !== 1) return null;
    const [{ element, record }] = found;
    listed.set(element, { ...then, record });
    marked.set(index, element);
    return element;
  };

  return { CELLS, readAnew, recordText, noteRecords, findRedrawn, isInSameRecord };
};
