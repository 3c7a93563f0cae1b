/** The last texts that fit into a room together; always the very last one. */
export function newestFitting(texts: string[], maxChars: number): string[] {
  let left = maxChars;
  const last = texts.findLastIndex((text, index) => {
    left -= text.length;
    return left < 0 && index < texts.length - 1;
  });
  return texts.slice(last + 1);
}
