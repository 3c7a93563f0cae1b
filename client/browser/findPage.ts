/** Programs on this computer have no certificates. */
const OWN_PLACE = /^(localhost|127(\.\d+){3}|\[::1\])(?=[:/?#]|$)/i;

/** The web page that is meant; nothing else can be opened here. */
export function findPage(typed: string): URL | null {
  const scheme = /^([a-z][a-z\d+.-]*):\/\//i.exec(typed)?.[1];
  if (scheme) return /^https?$/i.test(scheme) ? URL.parse(typed) : null;
  return typed ? URL.parse(`${OWN_PLACE.test(typed) ? 'http' : 'https'}://${typed}`) : null;
}
