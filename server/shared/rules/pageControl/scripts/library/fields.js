// Fields that take no typing: lists and dates.
page => {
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
    const example = element.localName === 'input' && DATES[page.typeOf(element)];
    if (!example) return false;
    const before = element.value;
    setValue(element, text);
    if (text && element.value === '') {
      setValue(element, before);
      page.fail('INVALID_ACTION', `此字段的格式如 ${example}`);
    }
    tellChange(element);
    return true;
  };

  return { tellChange, setValue, fillSpecial };
};
