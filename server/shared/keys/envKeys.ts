import { isKeyVariable } from './keyNames.ts';
import { isPlain, withoutKeysIn } from './withoutKeys.ts';

/** Long rows of letters and digits, in one piece or as in a UUID. */
const ROWS = [
  /(?<![A-Za-z\d])(?=[A-Za-z]*\d)(?=\d*[A-Za-z])[A-Za-z\d]{20,}/,
  /^(?=.*[a-z])(?=.*[A-Z])(?=.*\d)[A-Za-z\d+/]{24,}=*$/,
  /^[A-Za-z\d]{32,}$/,
  /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i,
];

export const isKeyLike = (value: string): boolean => ROWS.some(row => row.test(value));

export function valueWithoutKeys(name: string, value: string, isDecided: (value: string) => boolean): string {
  if (value === '' || isPlain(value) || isDecided(value)) return value;
  const isAddress = /^[a-z][\w+.-]*:\/\//i.test(value);
  const isKey = !isAddress && (isKeyVariable(name, value) || isKeyLike(value));
  if (isKey) return '';
  // Some websites take a key in the place of a name.
  const address = isAddress ? value.replace(/(?<=:\/\/)[^\s/:@]{20,}(?=@)/, '') : value;
  return withoutKeysIn(address, isDecided, isAddress);
}

/** `NAME=value`, also where it is a comment; a value in quotes may have several lines. */
const LINE =
  /^([^\S\r\n]*(?:#[^\S\r\n]*)?(?:export[^\S\r\n]+)?([^\s=:#'"]+)[^\S\r\n]*[=:][^\S\r\n]*)((["'`])(?:\\[\s\S]|(?!\4)[^\\])*\4(?=[^\S\r\n]*(?:#.*)?$)|.*)|^.+/gm;

/** The text of an `.env` file without its keys, but for those about which the author has decided. */
export const envWithoutKeys = (text: string, isDecided: (value: string) => boolean): string =>
  text.replace(LINE, (line: string, start?: string, name = '', written = '') => {
    if (start === undefined) return withoutKeysIn(line, isDecided);
    const [, quote = '', value = ''] = /^(["'`]?)([\s\S]*)\1$/.exec(written.trimEnd()) ?? [];
    const rest = valueWithoutKeys(name, value, isDecided);
    return rest === value ? line : start + (rest && quote + rest + quote);
  });

export const isEnvFile = (path: string): boolean => /(?:^|\/)(?:\.env(?:\.[^/]*)?|[^/]*\.env)$/i.test(path);
