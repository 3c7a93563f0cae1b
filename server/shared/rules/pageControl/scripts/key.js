// Presses a key on an element.
(page, request) => {
  const { name: key } = request;
  const keyCode = { ArrowLeft: 37, ArrowRight: 39 }[key];
  const details = {
    key,
    code: key,
    keyCode,
    which: keyCode,
    bubbles: true,
    cancelable: true,
    composed: true,
  };
  for (const name of ['keydown', 'keyup']) {
    page.findElement(request)?.dispatchEvent(new KeyboardEvent(name, details));
  }
  return true;
};
