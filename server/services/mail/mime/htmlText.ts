/*
 * Turns HTML into plain text in one forward pass over its tags. Entities are decoded only after
 * the tags are gone, so an escaped `&lt;b&gt;` stays visible.
 */
import { decodeEntities } from '../../../shared/decodeEntities.ts';

const LINES = new Set(
  'address blockquote br div dl dt h1 h2 h3 h4 h5 h6 hr li ol p pre table tr ul'.split(' '),
);
const CELLS = new Set(['td', 'th', 'img']);

/** What HTML says, line by line. It reads on and never back, so that no input makes it slow. */
export function textOfHtml(html: string): string {
  const lower = html.toLowerCase();
  const hidden = ['style', 'script', 'title'].map(name => ({ name, end: `</${name}`, isClosed: true }));
  let text = '';
  let position = 0;
  for (;;) {
    const start = lower.indexOf('<', position);
    const end = start < 0 ? -1 : lower.indexOf('>', start);
    text += html.slice(position, end < 0 ? undefined : start).replace(/\s+/g, ' ');
    if (end < 0) break;
    // Twelve characters hold `<`, `/` and a name of ten, such as blockquote.
    const [, name = ''] = /^<\/?([a-z\d]{1,10})/.exec(lower.slice(start, start + 12)) ?? [];
    if (LINES.has(name)) text += '\n';
    else if (CELLS.has(name)) text += ' ';
    position = end + 1;
    // Once an end tag was sought in vain, isClosed is false and later openings skip the search,
    // which would otherwise run to the end each time.
    const element = hidden.find(element => element.name === name && element.isClosed);
    if (!element || lower[start + 1] === '/') continue;
    const close = lower.indexOf(element.end, end);
    if (close < 0) element.isClosed = false;
    else position = close;
  }
  const lines = decodeEntities(text).split('\n');
  return lines
    .map(line => line.trim())
    .filter((line, at, all) => line || all[at - 1])
    .join('\n')
    .trim();
}
