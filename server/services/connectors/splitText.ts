/** Cuts a text into parts of so many bytes at most: between paragraphs, lines or words where there are some. */
export function splitText(text: string, maxBytes: number): string[] {
  const parts: string[] = [];
  let rest = text;
  while (Buffer.byteLength(rest) > maxBytes) {
    const fitting = fittingPart(rest, maxBytes);
    const breaks = ['\n\n', '\n', ' '].map(mark => fitting.lastIndexOf(mark));
    // A break near the beginning would leave a crumb.
    const end = breaks.find(at => at > fitting.length / 2) ?? fitting.length;
    parts.push(rest.slice(0, end).trimEnd());
    rest = rest.slice(end).replace(/^\s+/, '');
  }
  return rest ? [...parts, rest] : parts;
}

/** As many whole characters as fit. */
function fittingPart(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text).subarray(0, maxBytes + 1);
  let end = maxBytes;
  // The bytes of one character after its first all begin with these two bits.
  while ((bytes[end]! & 0b1100_0000) === 0b1000_0000) end--;
  return bytes.subarray(0, end).toString();
}
