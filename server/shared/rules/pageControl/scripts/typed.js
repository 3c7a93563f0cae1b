// Whether a text has arrived in its field.
(page, request) => {
  const field = page.findElement(request);
  return Boolean(field && page.holdsText(field, request.text));
};
