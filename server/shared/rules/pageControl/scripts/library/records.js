// The records of a page, such as the rows of a table: lists that are redrawn hand their elements on to other records.
page => {
  // A row with others in it lays out the page.
  const RECORD = 'tr:not(:has(tr)), li, article, [role="row"], [role="listitem"], [role="article"]';
  const HEAD = 'thead tr, tr:not(:has(td)), [role="row"]:has([role="columnheader"])';
  const CELLS = 'td, th, [role="cell"], [role="gridcell"], [role="columnheader"], [role="rowheader"]';
  /** As much of a record as tells it from the others. */
  const TOLD_LENGTH = 300;
  const NAME_LENGTH = 60;
  /** What has more controls of a kind is a part of the page. */
  const MOST_ALIKE = 20;
  /** Thousands of rows may begin with the same word. */
  const MOST_COMPARED = 300;
  /** Where a name ends in a sentence, and a price, a number of things or an age begins. */
  const BREAK =
    /\s*[,;|·•]\s+|[，；、]|\s[-–—]\s|\s(?=[€$£¥]?\d+[.,]\d\d?\b|\(\d+\))|\s*(?=\d+ ?(?:[a-z]+ ago\b|\p{L}+前))/iu;

  /** Lists are also made of elements that don't say so: then the next one has the same control in it. */
  const isOneOfMany = (record, meant) => {
    let element = meant;
    // Of a control in a shadow root, the list knows the host.
    while (element && element.getRootNode() !== record.getRootNode()) element = element.getRootNode().host;
    if (!element || element === record) return false;
    const text = page.normalize(element.textContent);
    const isAlike = other => {
      if (other?.localName !== record.localName || other.className !== record.className) return false;
      const controls = other.getElementsByTagName(element.localName);
      return (
        controls.length <= MOST_ALIKE && [...controls].some(one => page.normalize(one.textContent) === text)
      );
    };
    return isAlike(record.nextElementSibling) || isAlike(record.previousElementSibling);
  };
  /** The record in which an element stands; `isRepeated` when others have the same label. */
  const recordOf = (element, isRepeated) => {
    for (let at = element; at; at = page.above(at)) {
      if (at.nodeType === Node.DOCUMENT_NODE) return null;
      if (at.nodeType !== Node.ELEMENT_NODE) continue;
      const isRecord = at.matches(RECORD) && !at.matches(HEAD);
      if (isRecord || (isRepeated && at !== element && isOneOfMany(at, element))) return at;
    }
    return null;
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
  const saysSomething = words => /[\p{L}\p{N}]/u.test(words);
  /** What a record says, in pieces that change on their own. */
  const wordsOf = record =>
    sentencesOf(record)
      .flatMap(({ text }) => text.split(BREAK))
      .filter(saysSomething);

  /** A number in front may only count the rows. */
  const firstOf = ([first = '', second = '']) =>
    !/\p{L}/u.test(first) && /\p{L}/u.test(second) ? `${first} ${second}` : first;
  /** Offers end in so many seconds. */
  const withoutClock = words => page.withoutAge(String(words)).replace(/\d+:\d\d:\d\d/g, '');
  const countKept = (then, now) => then.filter(words => now.includes(words)).length;
  /** Whether an element still stands in the record in which the snapshot has seen it; what changes in there doesn't matter. */
  const isInSameRecord = (element, { record, words: then }) => {
    if (!record || then.length === 0) return true;
    if (!record.isConnected || !page.isWithin(record, element)) return false;
    const now = wordsOf(record);
    if (String(now) === String(then)) return true;
    const isOlder = withoutClock(now) === withoutClock(then);
    const first = firstOf(then);
    if (firstOf(now) !== first && !isOlder) return false;
    // Others may begin alike: then it is the one that has kept most of its words, or has only grown older.
    const kept = countKept(then, now);
    const isAlike = other => firstOf(other) === first;
    const isSame = (one, other) => String(one) === String(other);
    const { records } = page.control();
    const hasCome = records
      .filter(other => other !== then)
      .some(other => (isOlder ? isSame(other, now) : isAlike(other) && countKept(other, now) >= kept));
    const hasGone = () =>
      [...record.getRootNode().querySelectorAll(record.localName)]
        .filter(other => !other.contains(record) && other.textContent.includes(then[0]))
        .slice(0, MOST_COMPARED)
        .map(wordsOf)
        .some(other => (isOlder ? isSame(other, then) : isAlike(other) && countKept(then, other) > kept));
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
      .filter(saysSomething)
      .join(', ');
    return name.slice(0, NAME_LENGTH).trim();
  };

  /** Notes to which records the elements of a snapshot belong, and names them where that tells elements apart. */
  const noteRecords = elements => {
    const { listed, marked } = page.control();
    const records = new Map();
    for (const alike of Object.values(Object.groupBy(elements, ({ text }) => text))) {
      const isRepeated = alike.length > 1 || alike[0].text === '';
      const names = alike.map(({ i, text }) => {
        const element = marked.get(i);
        const record = recordOf(element, isRepeated);
        if (record && !records.has(record)) records.set(record, wordsOf(record));
        Object.assign(listed.get(element), { record, words: records.get(record) });
        return recordName(element, record, text, isRepeated);
      });
      if (alike.length > 1 && new Set(names).size === 1) continue;
      for (const [place, name] of names.entries()) {
        if (!name) continue;
        alike[place].in = name;
        listed.get(marked.get(alike[place].i)).name = name;
      }
    }
    page.control().records = [...records.values()];
  };

  /** Some pages draw all anew each second: then what is meant is what says and does the same, if there is only one. */
  const findRedrawn = (gone, index) => {
    const { listed, marked } = page.control();
    const then = listed.get(gone);
    const text = gone.textContent;
    const isSame = one =>
      one.textContent === text &&
      !listed.has(one) &&
      page.fingerprintFor(one, index) === then.fingerprint &&
      page.purposeOf(one) === then.purpose;
    const [first = ''] = then.words ?? [];
    const isThere = ({ record }) =>
      record
        ? record.textContent.includes(first) && firstOf(wordsOf(record)) === firstOf(then.words ?? [])
        : !then.record;
    const alike = page
      .deepAll(gone.localName)
      .filter(isSame)
      .map(element => ({ element, record: recordOf(element, Boolean(then.record)) }))
      .filter(isThere);
    const isWhole = ({ record }) => record && withoutClock(wordsOf(record)) === withoutClock(then.words);
    const found = alike.length > 1 ? alike.filter(isWhole) : alike;
    if (found.length !== 1) return null;
    const [{ element, record }] = found;
    listed.set(element, { ...then, record });
    marked.set(index, element);
    return element;
  };

  const firstWords = text => firstOf(text.split(BREAK));

  return { CELLS, firstWords, readAnew, noteRecords, findRedrawn, isInSameRecord };
};
