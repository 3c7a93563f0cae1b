/** A sign that Markdown could take for its own. */
const ESCAPED = /\\(?=[!-/:-@[-`{-~])(.)/g;
/** An address that would take in what stands behind it, such as Chinese words, has to be enclosed. */
const ESCAPED_ADDRESS = /\b(https?)\\:(\/\/[!-;=?-~]*[\w/#=&-])/g;
/** What is read for one text, in characters: a long list isn't read hundreds of times. */
const MAX_READ = 100_000;

/**
 * Leaves out the escapes without which a text still reads the same. Editors write one before every sign that may mean
 * something somewhere; neither a search nor an agent then finds what people have typed.
 */
export function withoutEscapes(text: string, readsTheSame: (text: string) => boolean): string {
  const signs = [...text.matchAll(ESCAPED)].map(({ index }) => index);
  const left = new Set<number>();
  let read = 0;
  const build = () => text.replace(ESCAPED, (whole, sign, at) => (left.has(at) ? sign : whole));

  function leaveOut(some: number[]): void {
    read += text.length;
    if (some.length === 0 || read > MAX_READ) return;
    for (const at of some) left.add(at);
    if (readsTheSame(build())) return;
    for (const at of some) left.delete(at);
    if (some.length === 1) return;
    const half = some.length >> 1;
    leaveOut(some.slice(0, half));
    leaveOut(some.slice(half));
  }
  leaveOut(signs);
  return build().replace(ESCAPED_ADDRESS, (_, start, rest) => `<${start}:${rest.replaceAll('\\', '')}>`);
}
