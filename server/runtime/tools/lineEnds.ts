/** With the ends of lines that models write; programs of Windows write others. */
const plain = (text: string): string => text.replaceAll('\r\n', '\n');

/** What stands around each place of a text, whichever way its lines end there. */
export function splitAt(content: string, text: string): string[] {
  if (content.includes(text) && (text.includes('\r') || !content.includes('\r\n')))
    return content.split(text);
  const wanted = plain(text);
  let at = 0;
  const take = (length: number) => {
    const start = at;
    for (let left = length; left > 0; left--) at += content.startsWith('\r\n', at) ? 2 : 1;
    return content.slice(start, at);
  };
  return plain(content)
    .split(wanted)
    .map((part, index) => {
      if (index > 0) take(wanted.length);
      return take(part.length);
    });
}

/** What replaces a text, with the line ends that the others have, unless these are what is to change. */
export function asWrittenIn(content: string, text: string, replacement: string): string {
  const count = content.split('\n').length - 1;
  if (count === 0 || plain(text) === plain(replacement)) return replacement;
  const isOfWindows = (content.split('\r\n').length - 1) * 2 > count;
  return isOfWindows ? plain(replacement).replaceAll('\n', '\r\n') : plain(replacement);
}
