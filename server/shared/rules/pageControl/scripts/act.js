// Clicks, types, presses Enter or leaves for another page, where the shell has no trusted input for it.
(page, request) => {
  const { action, text = '' } = request;

  const findTarget = () => {
    const element = page.findElement(request) ?? (action === 'enter' ? page.deepActiveElement() : null);
    if (!element) page.fail('ELEMENT_NOT_FOUND', '元素不存在：先 snapshot 刷新引用');
    page.checkFingerprint(element, request);
    return element;
  };
  const type = element => {
    page.checkNoCredential(element);
    element.focus();
    if (page.fillSpecial(element, text)) return;
    // biome-ignore lint/performance/useDomNodeTextContent: its lines become lines on the page
    if (element.isContentEditable) element.innerText = text;
    else page.setValue(element, text);
    page.tellChange(element);
  };
  /** A key that a script presses does nothing by itself: this does what the page would have done. */
  const pressEnter = element => {
    const key = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true };
    const press = name => element.dispatchEvent(new KeyboardEvent(name, { ...key, composed: true }));
    const isFree = press('keydown') && press('keypress');
    if (isFree && element.localName === 'input' && element.form) {
      const button = element.form.querySelector('[type="submit"], button:not([type])');
      if (button) button.click();
      else element.form.requestSubmit();
    } else if (isFree && element.matches('a, button, summary')) {
      element.click();
    }
    press('keyup');
  };

  if (action === 'navigate') {
    const url = URL.parse(request.url, location.href);
    if (!/^https?:$/.test(url?.protocol)) page.fail('EXECUTION_FAILED', '只允许 HTTP(S) 导航');
    location.href = url.href;
    return { done: true };
  }
  page.checkVersion(request);
  page.checkUrl(request.expectedUrl);
  const target = findTarget();
  if (action === 'click') {
    target.scrollIntoView({ block: 'center' });
    target.click();
  }
  if (action === 'type') type(target);
  if (action === 'enter') pressEnter(target);
  return { done: true };
};
