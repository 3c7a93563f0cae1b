const MAX_LENGTH = 500;

/** The beginning of a message in one line. */
export function snippetOf(text: string, html: string): string {
  return beginning(text) || beginning(textOfHtml(html));
}

function beginning(text: string): string {
  let snippet = '';
  for (const [word] of text.matchAll(/\S+/g)) {
    snippet += snippet ? ` ${word}` : word;
    if (snippet.length >= MAX_LENGTH) break;
  }
  return snippet.slice(0, MAX_LENGTH);
}

/** HTML without tags, styles and scripts. It reads on and never back, so that no input makes it slow. */
function textOfHtml(html: string): string {
  const lower = html.toLowerCase();
  const hidden = ['style', 'script'].map(name => ({ start: `<${name}`, end: `</${name}>`, isClosed: true }));
  let text = '';
  let position = 0;
  for (;;) {
    const start = lower.indexOf('<', position);
    const end = start < 0 ? -1 : lower.indexOf('>', start);
    if (end < 0) return text + html.slice(position);
    text += `${html.slice(position, start)} `;
    position = end + 1;
    const element = hidden.find(({ start: tag, isClosed }) => isClosed && lower.startsWith(tag, start));
    if (!element) continue;
    const close = lower.indexOf(element.end, end);
    if (close < 0) element.isClosed = false;
    else position = close + element.end.length;
  }
}
