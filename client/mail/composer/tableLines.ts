/** Pages are laid out in tables with such things in them. */
const OF_PAGES = 'table, ul, ol, blockquote, h1, h2, h3, h4, h5, h6';
/** Wide enough to tell cells from words, wherever the mail is read. */
const BETWEEN_CELLS = '\u2003';

/** A letter can hold no tables: each row stands in a line of its own, instead of all in one. */
export function tablesAsLines(html: string): string {
  if (!/<table\b/i.test(html)) return html;
  const page = new DOMParser().parseFromString(html, 'text/html');
  for (const table of page.querySelectorAll('table')) {
    if (table.querySelector(OF_PAGES) || table.closest('td, th')) continue;
    const lines = page.createElement('p');
    for (const [at, row] of [...table.rows].entries()) {
      lines.append(at > 0 ? page.createElement('br') : '', ...wordsOf(row));
    }
    table.replaceWith(lines);
  }
  return page.body.innerHTML;
}

function wordsOf({ cells }: HTMLTableRowElement): (string | Node)[] {
  return [...cells].flatMap((cell, at) => {
    for (const lineBreak of cell.querySelectorAll('br')) lineBreak.replaceWith(' ');
    for (const block of cell.querySelectorAll('p, div')) {
      block.replaceWith(block.previousSibling ? ' ' : '', ...block.childNodes);
    }
    return [at > 0 ? BETWEEN_CELLS : '', ...cell.childNodes];
  });
}
