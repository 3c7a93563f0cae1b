/** Thousands that are parted by one mark, and perhaps a fraction behind another one. */
const IN_THOUSANDS = /^([1-9]\d{0,2}([.,' ])\d{3}(?:\2\d{3})*)(?:([.,])(\d*))?$/;
/** As in India: 12,34,567. */
const IN_PAIRS = /^([1-9]\d?(?:,\d\d)+,\d{3})(?:\.(\d*))?$/;
const PLAIN = /^(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i;

const UNIT = String.raw`((?:\p{Sc}|元|[A-Z]{3})?)`;
const AMOUNT = new RegExp(`^([-+]?) *${UNIT} *([-+]?) *([\\d.,].*?) *${UNIT}$`, 'u');

/**
 * A number as it was typed or pasted, in the form that the backend reads. A comma is the decimal sign unless it may part
 * thousands, and a point unless it must. What isn't clear, such as `1,250`, stays as it is: the backend takes it for no number.
 */
export function plainNumber(typed: string): string {
  const text = withPlainSigns(typed);
  const [, before, unit = '', after, digits = '', lastUnit = ''] = AMOUNT.exec(text) ?? [];
  const number = readDigits(digits);
  const isClear = number && !(before && after) && [unit, lastUnit].every(isCurrency);
  return isClear ? `${before}${after}${number}` : text && typed;
}

const withPlainSigns = (typed: string): string =>
  typed
    .replace(/\p{Cf}/gu, '')
    // Input methods for Chinese write wide signs, and a full stop for the point.
    .replace(/[！-～]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replaceAll('。', '.')
    .replace(/[٠-٩۰-۹]/g, digit => String(digit.charCodeAt(0) & 15))
    .replace(/[\u2010-\u2013\u2212\ufe63]/g, '-')
    .replace(/[’‘`´]/g, "'")
    .replace(/\p{Zs}/gu, ' ')
    .trim();

function readDigits(text: string): string | null {
  const [, pairs, rest = ''] = IN_PAIRS.exec(text) ?? [];
  if (pairs) return `${pairs.replaceAll(',', '')}.${rest}`;
  const [, whole, mark = '', sign, fraction = ''] = IN_THOUSANDS.exec(text) ?? [];
  if (whole && sign !== mark) {
    const isSure = sign || "' ".includes(mark) || whole.indexOf(mark) !== whole.lastIndexOf(mark);
    if (isSure) return `${whole.replaceAll(mark, '')}.${fraction}`;
    if (mark === ',') return null;
  }
  const plain = text.includes('.') ? text : text.replace(',', '.');
  return PLAIN.test(plain) ? plain : null;
}

const isCurrency = (unit: string): boolean =>
  !/[A-Z]/.test(unit) || Intl.supportedValuesOf('currency').includes(unit);
