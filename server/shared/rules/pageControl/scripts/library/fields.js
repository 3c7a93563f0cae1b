// Fields that take no typing: lists, dates, colours and sliders.
page => {
  const FORMATS = {
    date: '2027-01-31',
    time: '09:30',
    'datetime-local': '2027-01-31T09:30',
    month: '2027-01',
    week: '2027-W05',
    color: '#1a73e8',
  };
  const tellChange = element => {
    element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
  };
  /** By the setter of all fields: frameworks give a field one of its own, and would miss the change. */
  const setValue = (field, value) => {
    let prototype = Object.getPrototypeOf(field);
    while (!Object.hasOwn(prototype, 'value')) prototype = Object.getPrototypeOf(prototype);
    Object.getOwnPropertyDescriptor(prototype, 'value').set.call(field, value);
  };
  const choose = (select, text) => {
    const options = [...select.options].filter(option => !option.disabled);
    const wanted = (select.multiple ? text.split(/\r?\n/) : [text]).map(page.normalize);
    const chosen = wanted.map(
      name =>
        options.find(option => page.normalize(option.label) === name) ??
        options.find(option => option.value === name) ??
        options.find(option => page.normalize(option.label).toLowerCase() === name.toLowerCase()),
    );
    if (chosen.includes(undefined)) {
      const names = options.map(option => page.normalize(option.label)).join('、');
      page.fail('INVALID_ACTION', `没有这个选项，可选：${names}`.slice(0, 500));
    }
    for (const option of select.options) option.selected = chosen.includes(option);
    tellChange(select);
  };
  /** Fills a list, a date and the like; answers whether the element was one. */
  const fillSpecial = (element, text) => {
    if (element.localName === 'select') {
      choose(element, text);
      return true;
    }
    const type = element.localName === 'input' ? page.typeOf(element) : '';
    const isSlider = type === 'range';
    if (!isSlider && !FORMATS[type]) return false;
    const before = element.value;
    setValue(element, text.trim());
    // A field that can't take a value takes another one, or none.
    const isTaken = isSlider
      ? text.trim() !== '' && Number(element.value) === Number(text)
      : type === 'color'
        ? element.value === text.trim().toLowerCase()
        : element.value !== '' || !text;
    if (!isTaken) {
      setValue(element, before);
      const { min, max, step } = element;
      page.fail(
        'INVALID_ACTION',
        isSlider
          ? `此滑块可取 ${min || 0} 到 ${max || 100}，步长 ${step || 1}`
          : `此字段的格式如 ${FORMATS[type]}`,
      );
    }
    tellChange(element);
    return true;
  };

  const isTextField = element =>
    element.localName === 'textarea' ||
    element.matches(
      'input:not([type="checkbox"], [type="radio"], [type="button"], [type="submit"], [type="reset"])',
    );
  const isCutOff = element => getComputedStyle(element).overflow.includes('hidden') && !page.isShown(element);
  const isUnseen = element =>
    element.localName === 'textarea' &&
    (!page.isShown(element) ||
      !element.checkVisibility({ opacityProperty: true }) ||
      Boolean(element.parentElement && isCutOff(element.parentElement)));
  /** Tables of data have a hidden field for their keys: what is typed or deleted there may go to all their cells. */
  const checkCellOpen = element => {
    const { parentElement: holder } = element;
    const table = holder?.children.length === 1 ? holder.parentElement : holder;
    if (isUnseen(element) && table?.querySelector('td')) {
      page.fail('INVALID_ACTION', '没有打开的单元格：请先点击单元格并按 Enter，再在出现的输入框中输入');
    }
  };
  /** Whether a field may only take the keys for an editor, which draws its text itself and keeps it elsewhere. */
  const isBare = element => isUnseen(element) || (element.localName === 'textarea' && element.value === '');
  const isDrawnSlider = element => element.getAttribute('role') === 'slider' && element.localName !== 'input';
  const lettersOf = value => value.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();
  /** Editors have line ends of their own, and some fields put a number or a name into their own form. */
  const isSameText = (value, text) => {
    const lengthOf = one => one.replace(/[\r\n]/g, '').length;
    const letters = lettersOf(text);
    return lengthOf(value) === lengthOf(text) || (letters !== '' && lettersOf(value) === letters);
  };
  /** Editors of code take the text out of the field at once, and draw it around that: the end of it, if it is long. */
  const isDrawnAround = (field, text) => {
    const withoutSpace = value => value.replace(/\s/g, '');
    const end = text.split('\n').map(withoutSpace).findLast(Boolean);
    const editor = field.parentElement?.parentElement;
    return Boolean(end && editor && withoutSpace(editor.textContent).includes(end));
  };
  /** Whether a text has arrived in its field. */
  const holdsText = (field, text) => {
    const chosen = [...(field.selectedOptions ?? [])].map(({ label }) => label);
    const contents = field.isContentEditable
      ? // biome-ignore lint/performance/useDomNodeTextContent: an editor may keep more than it shows
        [field.textContent, field.innerText]
      : [field.value ?? null, ...(chosen.length > 0 ? [chosen.join('')] : [])];
    // What nobody can see may wait there in vain, such as for a cell that isn't open.
    const mayWait = text !== '' && isUnseen(field);
    return (
      (!mayWait && contents.some(content => content !== null && isSameText(content, text))) ||
      Boolean((field.editContext || isBare(field)) && isDrawnAround(field, text))
    );
  };

  return {
    tellChange,
    setValue,
    fillSpecial,
    isTextField,
    checkCellOpen,
    isUnseen,
    isBare,
    isDrawnSlider,
    holdsText,
  };
};
