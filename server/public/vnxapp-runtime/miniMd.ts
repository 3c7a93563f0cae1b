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
      /\[([^\]]+)\]\((https?:\/\/[^\s)]+)\)/g,
      '<a href="$2" target="_blank" rel="noopener noreferrer">$1</a>',
    );

function asBlocks(text: string, codeBlocks: string[]): string {
  let html = '';
  let openList = '';
  const enter = (list: string) => {
    if (list === openList) return;
    if (openList) html += `</${openList}>`;
    if (list) html += `<${list}>`;
    openList = list;
  };
  for (const line of text.split('\n')) {
    const { list = '', block } = readLine(line, codeBlocks);
    enter(list);
    html += block;
  }
  enter('');
  return html;
}

/** What a line stands for, and the kind of list that it belongs to. */
function readLine(line: string, codeBlocks: string[]): { block: string; list?: 'ul' | 'ol' } {
  if (line.startsWith('\0')) return { block: codeBlocks[Number(line.slice(1))]! };
  const [, signs, heading] = /^(#{1,3})\s+(.+)$/.exec(line) ?? [];
  if (signs) return { block: `<h${signs.length}>${heading}</h${signs.length}>` };
  const [, quoted] = /^&gt;\s?(.*)$/.exec(line) ?? [];
  if (quoted !== undefined) return { block: `<blockquote>${quoted}</blockquote>` };
  const [, bullet, item] = /^([-*]|\d+[.、])\s+(.+)$/.exec(line) ?? [];
  if (bullet) return { block: `<li>${item}</li>`, list: /\d/.test(bullet) ? 'ol' : 'ul' };
  return { block: line.trim() && `<p>${line}</p>` };
}
