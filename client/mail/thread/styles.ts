/*
 * A style is as long as its sender likes. Every repetition below has an end that is near, or takes what it meets for
 * good, so that the time grows with the length alone.
 */
const SUSPICIOUS = /url\s{0,99}\(|@import|expression\s{0,99}\(|-moz-binding/i;
const ADDRESS = /(?:[-\w]{1,40}\s{0,9}:\s{0,9})?url\s{0,99}\([^)]*\)?\s{0,9};?/gi;
const IMPORT = /@import[^;]*;?/gi;

/** A style without what it would load; nothing when there is nothing suspicious in it. */
export function withoutAddresses(style: string): string | null {
  if (!SUSPICIOUS.test(style)) return null;
  // The blank keeps what stood around an address from becoming one.
  return style.replace(ADDRESS, ' ').replace(IMPORT, ' ').trim();
}
