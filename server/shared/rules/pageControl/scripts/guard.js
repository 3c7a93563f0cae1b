// Before trusted input: whether the page and the element are still those of the snapshot, and can take the input.
(page, request) => {
  const { action, index } = request;

  const isWithin = (root, node) => {
    for (let at = node; at; ) {
      if (at === root) return true;
      const isFrame = at.nodeType === Node.DOCUMENT_NODE && at !== document;
      at = isFrame ? at.defaultView.frameElement : (at.assignedSlot ?? at.parentNode ?? at.host);
    }
    return false;
  };
  const innerCorner = frame => {
    const { x, y } = frame.getBoundingClientRect();
    return { x: x + frame.clientLeft, y: y + frame.clientTop };
  };
  /** What the mouse meets at a point, in whatever shadow root or frame. */
  const elementAt = ({ x, y }) => {
    let element = document.elementFromPoint(x, y);
    for (;;) {
      const frame = element?.localName === 'iframe' && page.documentIn(element);
      if (frame) {
        const corner = innerCorner(element);
        x -= corner.x;
        y -= corner.y;
      }
      const inner = element && (page.shadowFor(element) ?? frame)?.elementFromPoint?.(x, y);
      if (!inner || inner === element) return element;
      element = inner;
    }
  };
  const centreOf = element => {
    const box = element.getBoundingClientRect();
    const point = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
    if (box.width < 1 || box.height < 1 || !Number.isFinite(point.x + point.y)) {
      page.fail('ELEMENT_HIDDEN', '目标自身或祖先容器不可见，请重新快照');
    }
    for (let inside = element.ownerDocument; inside !== document; ) {
      const frame = inside.defaultView?.frameElement;
      if (!frame) page.fail('ELEMENT_OFFSCREEN', '目标所在框架无法定位，请重新快照');
      const corner = innerCorner(frame);
      point.x += corner.x;
      point.y += corner.y;
      inside = frame.ownerDocument;
    }
    return point;
  };

  const prepareClick = element => {
    element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
    const point = centreOf(element);
    if (point.x < 0 || point.y < 0 || point.x >= innerWidth || point.y >= innerHeight) {
      page.fail('ELEMENT_OFFSCREEN', '目标仍在视口外，请滚动所在容器后重试');
    }
    const met = elementAt(point);
    if (met && !isWithin(element, met)) {
      page.fail('ELEMENT_COVERED', '目标被其他元素遮挡，请处理遮挡后重试');
    }
    return { point };
  };
  const takeFocus = element => {
    element.focus();
    if (page.deepActiveElement() !== element) {
      page.fail('ELEMENT_NOT_FOCUSABLE', '目标元素无法获得焦点，请重新快照');
    }
  };
  const prepareTyping = element => {
    page.checkNoCredential(element);
    const isInput = element.localName === 'input';
    if (isInput && element.type === 'file') page.fail('INVALID_ACTION', '文件输入框只能使用上传动作');
    takeFocus(element);
    if (element.disabled || element.readOnly) page.fail('INVALID_ACTION', '目标元素不可编辑');
    if (page.fillSpecial(element, request.text)) return { isFilled: true };
    if (isInput || element.localName === 'textarea') {
      element.select();
      return { isBare: !isInput && element.value === '' };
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
    if (!element.multiple && request.files.length !== 1) {
      page.fail('INVALID_ACTION', '此文件输入框只能选择一个文件');
    }
    return {};
  };

  page.checkUrl(request.expectedUrl, '页面已导航，请重新快照');
  page.checkVersion(request);
  const target = Number.isInteger(index) ? page.findElement(request) : page.deepActiveElement();
  if (!target) page.fail('ELEMENT_NOT_FOUND', '元素不存在，请重新快照');
  if (!page.control()?.shadowHosts) page.fail('STALE_SNAPSHOT', '页面快照已失效，请重新快照');
  page.checkFingerprint(target, request, '目标元素已变化，请重新快照');
  switch (action) {
    case 'upload':
      return checkUpload(target);
    case 'click':
      return prepareClick(target);
    case 'type':
      return prepareTyping(target);
    default:
      takeFocus(target);
      return {};
  }
};
