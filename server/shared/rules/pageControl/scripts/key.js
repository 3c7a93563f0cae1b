// Presses a key on an element several times. Frameworks follow only once they have drawn what the last one did.
async (page, request) => {
  const { name: key, times } = request;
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
  /** A timer would take a second in a page that nobody sees. */
  const drawn = () => {
    const { port1, port2 } = new MessageChannel();
    port2.postMessage(null);
    return new Promise(done => {
      port1.onmessage = done;
    });
  };
  for (let count = 0; count < times; count++) {
    for (const name of ['keydown', 'keyup']) {
      page.findElement(request)?.dispatchEvent(new KeyboardEvent(name, details));
    }
    await drawn();
  }
  return true;
};
