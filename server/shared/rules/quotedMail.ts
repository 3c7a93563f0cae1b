/** The line above a quoted or forwarded mail, in whatever language it was written. */
const TITLE = /^---- .+ ----$/m;

/** Parts what somebody has typed from the mail that is quoted below it. */
export function partQuoted(text: string): { typed: string; quoted: string } {
  const at = text.search(TITLE);
  return at < 0
    ? { typed: text, quoted: '' }
    : { typed: text.slice(0, at).trimEnd(), quoted: text.slice(at) };
}
