// Clicks, types, presses Enter or leaves for another page, where the shell has no trusted input for it.
(page, request) => {
  const { action, text = '' } = request;

  const findTarget = () => {
    const element = page.findElement(request) ?? (action === 'enter' ? page.deepActiveElement() : null);
    if (!element) page.fail('ELEMENT_NOT_FOUND', '元素不存在：先 snapshot 刷新引用');
    page.checkFingerprint(element, request);
    page.checkEnabled(element);
    return element;
  };
  const pressKey = (element, name, key) =>
    element.dispatchEvent(
      new KeyboardEvent(name, {
        ...key,
        which: key.keyCode,
        bubbles: true,
        cancelable: true,
        composed: true,
      }),
    );
  /** As the browser does it with what a keyboard types. */
  const fitInto = ({ localName, maxLength }, text) =>
    (localName === 'input' ? text.replace(/\r?\n/g, ' ') : text).slice(
      0,
      maxLength < 0 ? undefined : maxLength,
    );
  const type = element => {
    page.checkNoCredential(element);
    page.checkCellOpen(element);
    element.focus();
    if (page.fillSpecial(element, text)) return;
    if (element.readOnly) page.fail('INVALID_ACTION', '目标元素不可编辑');
    // Keyboards on a screen tell no more than that there was a key. Some pages look at a field only then.
    const key = { key: 'Unidentified', keyCode: 229 };
    pressKey(element, 'keydown', key);
    if (page.isTextField(element)) {
      if (page.isBare(element)) clearEditor(element);
      page.setValue(element, fitInto(element, text));
    } else if (element.editContext) {
      clearEditor(element);
      const { selectionStart: updateRangeStart, selectionEnd: updateRangeEnd } = element.editContext;
      const end = updateRangeStart + text.length;
      const update = { text, updateRangeStart, updateRangeEnd, selectionStart: end, selectionEnd: end };
      element.editContext.dispatchEvent(new TextUpdateEvent('textupdate', update));
    } else if (element.isContentEditable) {
      // Editors only follow what is done as the keyboard does it, and some do it themselves once they hear of it.
      element.ownerDocument.getSelection().selectAllChildren(element);
      const inputType = text ? 'insertText' : 'deleteContentBackward';
      const details = { inputType, data: text || null, bubbles: true, cancelable: true, composed: true };
      const isLeftToPage = element.dispatchEvent(new InputEvent('beforeinput', details));
      if (isLeftToPage) element.ownerDocument.execCommand(text ? 'insertText' : 'delete', false, text);
    } else {
      page.fail('INVALID_ACTION', '目标元素不是可编辑文本区域');
    }
    page.tellChange(element);
    pressKey(element, 'keyup', key);
  };
  /** Editors that draw their text themselves keep it elsewhere, and have a selection of their own. */
  const clearEditor = element => {
    const isMac = navigator.platform.startsWith('Mac');
    pressKey(element, 'keydown', { key: 'a', code: 'KeyA', keyCode: 65, ctrlKey: !isMac, metaKey: isMac });
    // In an empty field that is one, it may delete what stands in front.
    if (!page.isTextField(element) || page.isUnseen(element)) {
      pressKey(element, 'keydown', { key: 'Backspace', code: 'Backspace', keyCode: 8 });
    }
  };
  /** Many lists open when the mouse is pressed, or have to know what it is over. */
  const click = element => {
    element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
    const { x, y, width, height } = element.getBoundingClientRect();
    const findMet = target => page.aimAt(target).met ?? target;
    let meant = findMet(element);
    /** A page hears on each element, by itself, that the mouse has come to it. */
    const press = (name, isDown = false, entered = null) => {
      // Some grids draw a cell anew when the mouse comes to it.
      if (!meant.isConnected) meant = findMet(page.findElement(request) ?? element);
      const isPointer = name.startsWith('pointer');
      const details = {
        bubbles: !entered,
        cancelable: !entered,
        composed: true,
        view: element.ownerDocument.defaultView,
        clientX: x + width / 2,
        clientY: y + height / 2,
        buttons: isDown ? 1 : 0,
        ...(isPointer ? { pointerId: 1, pointerType: 'mouse', isPrimary: true } : { detail: 1 }),
      };
      return (entered ?? meant).dispatchEvent(new (isPointer ? PointerEvent : MouseEvent)(name, details));
    };
    const under = [];
    for (let at = meant; at; at = page.around(at)) under.unshift(at);
    press('pointerover');
    for (const at of under) press('pointerenter', false, at);
    press('mouseover');
    for (const at of under) press('mouseenter', false, at);
    for (const name of ['pointermove', 'mousemove']) press(name);
    press('pointerdown', true);
    // What is only drawn for a field gives it no focus: some pages would take the click for a second one.
    const isOn = page.isWithin(element, meant);
    if (press('mousedown', true) && isOn) element.focus({ preventScroll: true });
    for (const name of ['pointerup', 'mouseup', 'click']) press(name);
  };
  /** A key that a script presses does nothing by itself: this does what the page would have done. */
  const pressEnter = element => {
    const press = name => pressKey(element, name, { key: 'Enter', code: 'Enter', keyCode: 13 });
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

  page.checkTime(request);
  if (action === 'navigate') {
    const url = URL.parse(request.url, location.href);
    if (!/^https?:$/.test(url?.protocol)) page.fail('EXECUTION_FAILED', '只允许 HTTP(S) 导航');
    location.href = url.href;
    return { done: true };
  }
  page.checkVersion(request);
  page.checkUrl(request.expectedUrl);
  const target = findTarget();
  if (action === 'click') click(target);
  if (action === 'type') {
    // It is moved key by key.
    if (page.isDrawnSlider(target)) return { isSlider: true };
    type(target);
  }
  if (action === 'enter') pressEnter(target);
  return { done: true };
};
