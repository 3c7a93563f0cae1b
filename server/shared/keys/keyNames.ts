/** How a key is called that is handed to a program or a website, in one word or at the end of several. */
const KEY_NAME =
  /^(?:(?:api|access|auth|client|private|secret)?(?:key|token|secret)|password|passwd|passphrase|pwd|pass|pat|jwt|sig|bearer|credentials?|authorization|cookie)$/;
/** Keys that open nothing, such as `--sort-key`. */
const OPEN_KEY = /^(?:public|primary|foreign|sort|partition|group|cache|index|map)$/;

export function isKeyName(name: string): boolean {
  const words = name
    .replace(/([a-z\d])([A-Z])/g, '$1-$2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter(Boolean);
  return KEY_NAME.test(words.at(-1) ?? '') && !OPEN_KEY.test(words.at(-2) ?? '') && words[0] !== 'no';
}

/** Words for keys, wherever they stand in the name of a variable. */
const KEY_WORD =
  /^(?:.*(?:secret|password|passwd|passphrase|credential|apikey).*|.*tokens?|(?!(?:mon|hot|tur|don)key)\w*keys?|pass|pwd)\d*$/;
/** What is said of keys is none itself, and neither is what rows are sorted by. */
const ABOUT_KEYS = /-(?:prefix|algorithm|issuer|type)$|^(?:.*-)?(?:primary|foreign|sort|partition)-key$/;
const AMOUNT =
  /(?:^|-)(?:tokens|max|min|limit|length|size|count|ttl|age|expir\w*|lifetime|timeout|days)(?:-|$)/;

/** Whether a variable holds a key. */
export function isKeyVariable(variable: string, value: string): boolean {
  const name = variable
    .replace(/([a-z\d])([A-Z])/g, '$1-$2')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-');
  if (ABOUT_KEYS.test(name) || (/^\d{1,9}[a-z]{0,2}$/.test(value) && AMOUNT.test(name))) return false;
  return isKeyName(variable) || name.split('-').some(word => KEY_WORD.test(word));
}
