// In the window's page: what the real program's embedded view offers, drawn as the live picture of its guest.
(tell, listen) => {
  const TOO_EARLY =
    'The WebView must be attached to the DOM and the dom-ready event emitted before this method can be called.';
  // Holds the connected elements only, by key, so that events and pictures for an element that has
  // left find nothing and are dropped.
  const views = new Map();
  let lastKey = 0;

  class View extends HTMLElement {
    getWebContentsId() {
      return this._live().guest;
    }
    getURL() {
      return this._live().url;
    }
    getTitle() {
      return this._live().title;
    }
    isLoading() {
      return this._live().isLoading;
    }
    loadURL(url) {
      return this._call('loadURL', url);
    }
    executeJavaScript(code) {
      return this._call('executeJavaScript', code);
    }
    capturePage() {
      // The answer comes as base64 of a PNG: the data URL uses it as it is, toPNG decodes it to
      // bytes.
      return this._call('capturePage').then(data => ({
        toPNG: () => Uint8Array.from(atob(data), letter => letter.charCodeAt(0)),
        toDataURL: () => `data:image/png;base64,${data}`,
      }));
    }
    reload() {
      void this._call('reload');
    }
    stop() {
      void this._call('stop');
    }
    focus() {
      // The canvas is what listens for keys, so it takes the focus in place of the element.
      this._state?.canvas.focus();
    }
    get partition() {
      return this.getAttribute('partition') ?? '';
    }
    set partition(name) {
      this.setAttribute('partition', name);
    }
    get src() {
      return this.getAttribute('src') ?? '';
    }
    set src(url) {
      this.setAttribute('src', url);
      // Before a guest is known the attribute alone is set, and connect reads it when it attaches.
      if (this._state?.guest) void this.loadURL(url);
    }
    _live() {
      // guest stays 0 until the first event brings the id of the view, so an element not yet
      // connected and one still waiting both throw.
      if (!this._state?.guest) throw new Error(TOO_EARLY);
      return this._state;
    }
    _call(method, ...args) {
      return tell(method, this._live().key, ...args);
    }
  }

  const sizeOf = element => {
    const { width, height } = element.getBoundingClientRect();
    // A hidden element measures 0 by 0 and is sent as 1 by 1; 300.4 by 199.6 becomes 300 by 200.
    return [Math.max(1, Math.round(width)), Math.max(1, Math.round(height))];
  };

  /** What the user does in the picture happens in the guest. */
  const passInput = (canvas, send) => {
    const point = event => {
      // The guest counts from its own corner: with the canvas at x 100, a click at clientX 150
      // arrives as x 50.
      const box = canvas.getBoundingClientRect();
      return { x: event.clientX - box.x, y: event.clientY - box.y };
    };
    const mouse = { mousedown: 'mousePressed', mouseup: 'mouseReleased', mousemove: 'mouseMoved' };
    for (const [name, type] of Object.entries(mouse)) {
      const press =
        name === 'mousemove' ? { button: 'none', clickCount: 0 } : { button: 'left', clickCount: 1 };
      canvas.addEventListener(name, event =>
        send('Input.dispatchMouseEvent', { type, ...point(event), ...press }),
      );
    }
    canvas.addEventListener('wheel', event => {
      // Otherwise the window's page would scroll along with the guest.
      event.preventDefault();
      const { deltaX, deltaY } = event;
      send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...point(event), deltaX, deltaY });
    });
    for (const [name, type] of Object.entries({ keydown: 'keyDown', keyup: 'keyUp' })) {
      canvas.addEventListener(name, event => {
        event.preventDefault();
        const { key, code, keyCode } = event;
        // Only what types something has text: 'a' gives 'a', Enter gives a carriage return, while
        // Shift and every keyup give false and leave the field out.
        const text = type === 'keyDown' && (key.length === 1 ? key : key === 'Enter' && '\r');
        send('Input.dispatchKeyEvent', {
          type,
          key,
          code,
          windowsVirtualKeyCode: keyCode,
          ...(text && { text }),
        });
      });
    }
  };

  /** What is said of the element holds for what is in it. */
  const followFocus = new MutationObserver(([{ target }]) => {
    if (target._state) target._state.canvas.tabIndex = Number(target.getAttribute('tabindex') ?? 0);
  });

  const connect = element => {
    lastKey++;
    const key = lastKey;
    const canvas = document.createElement('canvas');
    // An inline box ignores width and height, on which both the canvas at 100% and the measured
    // size depend.
    if (getComputedStyle(element).display === 'inline') element.style.display = 'inline-flex';
    canvas.tabIndex = Number(element.getAttribute('tabindex') ?? 0);
    followFocus.observe(element, { attributeFilter: ['tabindex'] });
    canvas.style.cssText = 'width:100%;height:100%;display:block;outline:none';
    element.append(canvas);
    const state = { key, canvas, url: '', title: '', isLoading: true, guest: 0 };
    element._state = state;
    views.set(key, element);
    passInput(canvas, (method, params) => void tell('input', key, method, params));
    // An observer also reports once when it starts; guest is still 0 then, and attach below brings
    // that first size itself.
    new ResizeObserver(() => state.guest && void tell('resize', key, ...sizeOf(element))).observe(element);
    const { partition, src } = element;
    void tell('attach', key, { partition, src }, ...sizeOf(element));
  };

  const disconnect = element => {
    if (!element._state) return;
    void tell('detach', element._state.key);
    views.delete(element._state.key);
    element._state.canvas.remove();
    element._state = null;
  };

  const upgrade = node => {
    // The name has no hyphen, so it cannot be registered as a custom element; swapping the
    // prototype gives an existing node the methods, without running a constructor.
    if (node.localName === 'webview' && !(node instanceof View)) Object.setPrototypeOf(node, View.prototype);
    return node;
  };
  const create = Document.prototype.createElement;
  // A script may use the methods and src of a view before it is in the document. Elements that
  // come from markup are upgraded by the observer below.
  Document.prototype.createElement = function (...args) {
    return upgrade(create.apply(this, args));
  };
  // A record names only the top of what was added or removed, so views deeper in it are searched
  // for. Text nodes have nothing to search.
  const within = node =>
    node.nodeType === Node.ELEMENT_NODE
      ? [node, ...node.querySelectorAll('webview')].filter(each => each.localName === 'webview')
      : [];
  new MutationObserver(records => {
    // A view that moves in the document begins anew, as in the real program.
    for (const view of records.flatMap(({ removedNodes }) => [...removedNodes].flatMap(within)))
      disconnect(view);
    // Additions come after removals, so a moved view, which is in both lists, has lost its old
    // state and gets a new key here.
    for (const view of records.flatMap(({ addedNodes }) => [...addedNodes].flatMap(within))) {
      // A node may have been removed again before the records arrive, or be listed twice, by
      // itself and within its parent.
      if (view.isConnected && !upgrade(view)._state) connect(view);
    }
  }).observe(document, { childList: true, subtree: true });

  listen('#view:event', (key, name, detail, state) => {
    const element = views.get(key);
    if (!element) return;
    // The state is written before the event goes out, so a listener that calls getURL or getTitle
    // reads the new values.
    Object.assign(element._state, state);
    element.dispatchEvent(Object.assign(new Event(name), detail));
  });
  listen('#view:picture', async (key, data) => {
    const image = new Image();
    image.src = `data:image/jpeg;base64,${data}`;
    await image.decode().catch(() => {});
    // Looked up only after decoding, as the element may have left the document meanwhile.
    const canvas = views.get(key)?._state.canvas;
    if (!canvas) return;
    // Setting the width of a canvas clears it, even to the same value, so it is done only on a
    // change.
    if (canvas.width !== image.width) canvas.width = image.width;
    if (canvas.height !== image.height) canvas.height = image.height;
    canvas.getContext('2d').drawImage(image, 0, 0);
  });
};
