// Whether a text has arrived in its field.
(page, request) => {
  const field = page.findElement(request);
  const hasCalendar = field?.matches('input[aria-haspopup="dialog"]');
  if (!hasCalendar || !/^\d{4}-\d\d-\d\d$/.test(request.text))
    return Boolean(field && page.holdsText(field, request.text));
  // With the focus, it shows what it can't read, too. What it can read may stand there in its own form.
  const isLeft = field.getRootNode().activeElement !== field;
  field.blur();
  const numbers = (field.value.match(/\d+/g) ?? []).map(Number);
  const [year, , day] = request.text.split('-').map(Number);
  return isLeft && numbers.includes(day) && (numbers.includes(year) || numbers.includes(year % 100));
};
