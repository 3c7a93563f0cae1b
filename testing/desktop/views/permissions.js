// In the guest's page: the application is asked before the browser is, as in the real program.
(() => {
  // Taken out of the global scope before the page's own scripts run, so they do not find it.
  // Without it nothing is patched.
  const ask = globalThis.__askShell;
  delete globalThis.__askShell;
  if (!ask) return;
  const waiting = new Map();
  let lastId = 0;
  // The shell calls this by evaluating an expression in the page. Each id is answered once and
  // then forgotten.
  Object.defineProperty(globalThis, '__shellAnswer', {
    value: (id, isAllowed) => {
      waiting.get(id)?.(isAllowed);
      waiting.delete(id);
    },
  });
  const wish = (permission, more) =>
    new Promise(resolve => {
      lastId++;
      waiting.set(lastId, resolve);
      ask(JSON.stringify({ id: lastId, permission, origin: location.origin, ...more }));
    });
  const askFirst = (target, name, permission, describe) => {
    const real = target?.[name];
    if (!real) return;
    target[name] = async function (...args) {
      // The answer is only waited for, not read: the real function runs either way and meets the
      // setting that the shell has made in the browser before answering.
      await wish(permission, describe?.(...args));
      return real.apply(this, args);
    };
  };
  askFirst(globalThis.Geolocation?.prototype, 'getCurrentPosition', 'geolocation');
  askFirst(globalThis.MediaDevices?.prototype, 'getUserMedia', 'media', wanted => ({
    mediaTypes: [wanted?.audio && 'audio', wanted?.video && 'video'].filter(Boolean),
  }));
  askFirst(globalThis.Notification, 'requestPermission', 'notifications');
  askFirst(globalThis.Clipboard?.prototype, 'readText', 'clipboard-read');
  const query = globalThis.Permissions?.prototype.query;
  if (!query) return;
  Permissions.prototype.query = async function (wanted) {
    const isHeld = await wish(wanted.name, { isCheck: true });
    const status = await query.call(this, wanted);
    const state = isHeld ? 'granted' : 'prompt';
    // Other properties are read with the real status as receiver, since its getters do not work on
    // a proxy.
    return new Proxy(status, { get: (it, key) => (key === 'state' ? state : Reflect.get(it, key)) });
  };
})();
