const REFERENCES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

const escapeText = (text: string): string => text.replace(/[&<>"]/g, sign => REFERENCES[sign]!);

/** The markup for a small part of Markdown: what agents answer and authors write most. Everything else stays text. */
export function miniMd(source: unknown): string {
  const blocks: string[] = [];
  const text = String(source ?? '')
    .replace(/\0|\r(?=\n)/g, '')
    // Set aside, on a line of its own, as nothing in it has a meaning.
    .replace(/```\w*\n([\s\S]*?)```/g, (_all, code: string) => {
      blocks.push(`<pre><code>${escapeText(code.replace(/\n$/, ''))}</code></pre>`);
      return `\n\0${blocks.length - 1}\n`;
    });
  return asBlocks(inline(escapeText(text)), blocks);
}

const inline = (text: string): string =>
  text
    .replace(/`([^`\n]+)`/g, '<code>$1</code>')
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|\W)\*([^*\n]+)\*/g, '$1<em>$2</em>')
    .replace(
      /\[([^[\]]+)\]\((https?:\/\/[^\s)]{1,2000})\)/g,
      '<a href="$2" target="_blank" rel="noopener noreferrer">$1</a>',
    );

function asBlocks(text: string, codeBlocks: string[]): string {
  let html = '';
  let openList = '';
  const enter = (list: string, number = 1) => {
    if (list === openList) return;
    if (openList) html += `</${openList}>`;
    // A list that a paragraph has interrupted goes on counting.
    if (list) html += number === 1 ? `<${list}>` : `<${list} start="${number}">`;
    openList = list;
  };
  for (const line of text.split('\n')) {
    const { list = '', number, block } = readLine(line, codeBlocks);
    enter(list, number);
    html += block;
  }
  enter('');
  return html;
}

interface Line {
  block: string;
  /** To which it belongs, and its number there. */
  list?: 'ul' | 'ol';
  number?: number;
}

/** What a line stands for. */
function readLine(line: string, codeBlocks: string[]): Line {
  if (line.startsWith('\0')) return { block: codeBlocks[Number(line.slice(1))]! };
  const [, signs, heading] = /^(#{1,3})\s+(\S.*)$/.exec(line) ?? [];
  if (signs) return { block: `<h${signs.length}>${heading}</h${signs.length}>` };
  const [, quoted] = /^&gt;\s?(.*)$/.exec(line) ?? [];
  if (quoted !== undefined) return { block: `<blockquote>${quoted}</blockquote>` };
  const [, bullet, item] = /^([-*]|\d+[.、])\s+(\S.*)$/.exec(line) ?? [];
  const number = Number.parseInt(bullet ?? '', 10);
  if (number >= 0) return { block: `<li>${item}</li>`, list: 'ol', number };
  if (bullet) return { block: `<li>${item}</li>`, list: 'ul' };
  return { block: line.trim() && `<p>${line}</p>` };
}
