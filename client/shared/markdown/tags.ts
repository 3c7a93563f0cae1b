/** What written HTML may consist of; any other tag stands in the text as it was written. */
export const KNOWN_TAGS = [
  ...['a', 'abbr', 'address', 'article', 'aside', 'b', 'bdi', 'bdo', 'big', 'blockquote', 'br', 'caption'],
  ...['center', 'cite', 'code', 'col', 'colgroup', 'dd', 'del', 'details', 'dfn', 'div', 'dl', 'dt', 'em'],
  ...[
    'figcaption',
    'figure',
    'font',
    'footer',
    'h1',
    'h2',
    'h3',
    'h4',
    'h5',
    'h6',
    'header',
    'hr',
    'i',
    'img',
  ],
  ...['input', 'ins', 'kbd', 'li', 'main', 'mark', 'ol', 'p', 'pre', 'q', 'rp', 'rt', 'ruby', 's', 'samp'],
  ...[
    'section',
    'small',
    'span',
    'strike',
    'strong',
    'sub',
    'summary',
    'sup',
    'table',
    'tbody',
    'td',
    'tfoot',
  ],
  ...['th', 'thead', 'tr', 'tt', 'u', 'ul', 'var', 'wbr'],
];
const known = new Set(KNOWN_TAGS);
/** They have no end. */
const alone = new Set(['br', 'col', 'hr', 'img', 'input', 'wbr']);

const TAG = /<(\/?)([a-z][^\s/<>'"]*)(?:"[^"]*"|'[^']*'|[^'"<>])*>/gi;
const COMMENT = /<!--[\s\S]*?-->/g;

/** HTML in which only known tags are tags. */
export function showUnknownTags(html: string): string {
  let end = 0;
  let shown = '';
  const keep = ({ 0: { length }, index }: RegExpMatchArray) => {
    shown += escapeTagStarts(html.slice(end, index)) + html.slice(index, index! + length);
    end = index! + length;
  };
  const parts = [...html.matchAll(TAG), ...html.matchAll(COMMENT)].sort((a, b) => a.index - b.index);
  for (const part of parts) {
    const name = part[2]?.toLowerCase();
    if (part.index >= end && (!name || known.has(name))) keep(part);
  }
  return shown + escapeTagStarts(html.slice(end));
}

const escapeTagStarts = (text: string) => text.replaceAll('<', '&lt;');

/** Whether a piece of HTML goes on with what is written after it. */
export function isOpen(html: string): boolean {
  const open: string[] = [];
  for (const { name, isEnd } of tagsIn(html)) {
    if (!isEnd) open.push(name);
    else if (open.includes(name)) open.length = open.lastIndexOf(name);
  }
  return open.length > 0;
}

/** Ends every tag that a piece of HTML has begun, so that none can take in what is written after it. */
export function closeTags(html: string): string {
  const open: string[] = [];
  for (const { name, isEnd } of tagsIn(html)) {
    if (!isEnd) open.unshift(name);
    else if (open.includes(name)) open.splice(open.indexOf(name), 1);
  }
  return html + open.map(name => `</${name}>`).join('');
}

function* tagsIn(html: string): Generator<{ name: string; isEnd: boolean }> {
  for (const [, slash, tag = ''] of html.matchAll(TAG)) {
    const name = tag.toLowerCase();
    if (known.has(name) && !alone.has(name)) yield { name, isEnd: slash === '/' };
  }
}

/** Whether a block that begins with this tag is HTML up to its end, and not a sentence that names a tag. */
export function beginsHtmlBlock(html: string): boolean {
  if (html.startsWith('<!--')) return html.includes('-->');
  const name = /^<\/?([a-z][^\s/>]*)/i.exec(html)?.[1];
  return known.has(name?.toLowerCase() ?? '');
}
