import { isPlain } from './withoutKeys.ts';

/** Addresses, paths, versions, templates, selectors, and texts in another script than passwords are typed in. */
const OTHER =
  /[^\x21-\x7e]|\\u[\da-f]{4}|^(?:[a-z][\w+.-]*:\/\/|#|(?:[a-z]:)?[\\/][\w.-]+[\\/]|[\^~<>=v]*\d+\.\d)|[<{][^<>{}]*[>}]|\[[\w-]+[~|^$*]?=/i;
/** What a program calls a field for one, such as `password2`. */
const NAME = /oauth2|^[a-z_.]*(?:pass|password|token|secret)\d$/i;

/**
 * Whether what stands behind "password" in a file of data is one. Most such values are labels, names and examples: only
 * what no word has tells them apart.
 */
export const isPasswordLike = (value: string): boolean =>
  !isPlain(value) && !OTHER.test(value) && !NAME.test(value) && /\d|[^\w\s.:/()'-]\w/.test(value);
