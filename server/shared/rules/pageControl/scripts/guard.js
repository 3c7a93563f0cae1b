// Before trusted input: whether the page and the element are still those of the snapshot, and can take the input.
(page, request) => {
  const { action, index } = request;

  /** Lists and boxes slide to their places. */
  const isMoved = element =>
    element.ownerDocument
      .getAnimations()
      .some(({ playState, effect }) => playState === 'running' && effect?.target?.contains(element));

  // Without a point, a first try only scrolls the element to the middle and answers isMoving. A
  // request that says isInView gets either a point or a failure, never another scroll.
  const prepareClick = element => {
    const { point, part, obstacle, cover } = page.aimAt(element);
    if (point) {
      page.shield(element, request, part);
      return { point, isMoving: isMoved(element) };
    }
    // This comes before scrolling, since an element without a box has none wherever it is scrolled
    // to.
    if (obstacle === 'hidden') page.fail('ELEMENT_HIDDEN', '目标自身或祖先容器不可见，请重新快照');
    if (!request.isInView) {
      part.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
      return { isMoving: true };
    }
    if (obstacle === 'window') page.fail('ELEMENT_OFFSCREEN', '目标仍在视口外，请滚动所在容器后重试');
    page.fail('ELEMENT_COVERED', page.tellCover(element, cover));
  };
  const takeFocus = element => {
    element.focus();
    // focus() says nothing when it fails. The comparison has to go down through shadow roots and
    // frames, since the outer document names only the host or the frame.
    if (page.deepActiveElement() !== element) {
      page.fail('ELEMENT_NOT_FOCUSABLE', '目标元素无法获得焦点，请重新快照');
    }
  };
  const prepareTyping = element => {
    page.checkNoCredential(element);
    const isInput = element.localName === 'input';
    if (isInput && element.type === 'file') page.fail('INVALID_ACTION', '文件输入框只能使用上传动作');
    page.checkCellOpen(element);
    takeFocus(element);
    if (element.readOnly) page.fail('INVALID_ACTION', '目标元素不可编辑');
    // Lists and dates get their value right here, so nothing is left to type. A text that doesn't
    // fit them ends the script inside fillSpecial.
    if (page.fillSpecial(element, request.text)) return { isFilled: true };
    if (page.isDrawnSlider(element)) return { isSlider: true };
    if (page.hasStrangers()) return { isContested: true };
    page.shield(element, request);
    if (page.isTextField(element)) {
      // With nothing to delete there, the key would delete what stands in front, such as a choice.
      if (!request.text && element.value === '' && !page.isUnseen(element)) return { isFilled: true };
      // Typed text replaces what is selected; without this it would be added to the old value.
      element.select();
      return { isBare: page.isBare(element) };
    } else if (element.editContext) {
      return { isBare: true };
    } else if (element.isContentEditable) {
      element.ownerDocument.getSelection().selectAllChildren(element);
    } else {
      page.fail('INVALID_ACTION', '目标元素不是可编辑文本区域');
    }
    return {};
  };
  const checkUpload = element => {
    if (element.localName !== 'input' || element.type !== 'file') {
      page.fail('INVALID_ACTION', '上传目标必须是文件输入框');
    }
    // Without multiple, an empty list is refused just as two files are.
    if (!element.multiple && request.files.length !== 1) {
      page.fail('INVALID_ACTION', '此文件输入框只能选择一个文件');
    }
    return {};
  };

  page.checkTime(request);
  page.checkUrl(request.expectedUrl, '页面已导航，请重新快照');
  page.checkVersion(request);
  // An index of 0 counts. Without an integer index the element that has the focus is taken, and a
  // selector isn't looked at.
  const target = Number.isInteger(index) ? page.findElement(request) : page.deepActiveElement();
  if (!target || page.isStranger(target)) page.fail('ELEMENT_NOT_FOUND', '元素不存在，请重新快照');
  if (!page.control()?.shadowHosts) page.fail('STALE_SNAPSHOT', '页面快照已失效，请重新快照');
  page.checkFingerprint(target, request, '目标元素已变化，请重新快照');
  page.checkEnabled(target);
  switch (action) {
    case 'upload':
      return checkUpload(target);
    case 'click':
      return prepareClick(target);
    case 'type':
      return prepareTyping(target);
    default:
      takeFocus(target);
      page.shield(target, request);
      return {};
  }
};
