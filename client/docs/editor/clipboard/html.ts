import { cleanCode } from './code.ts';
import { listsOfWords } from './wordLists.ts';

const IN_CELL = 'p, div, ul, ol, li, h1, h2, h3, h4, h5, h6, blockquote, pre';

/**
 * What other programs write, as the editor understands it. What it has copied itself needs nothing. A picture may
 * come beside its name.
 */
export function cleanHtml(html: string, picture?: File): string {
  if (html.includes('data-pm-slice')) return html;
  const page = new DOMParser().parseFromString(html, 'text/html');
  const { head, body } = page;
  // It makes nothing bold, but stands around everything.
  for (const wrapper of body.querySelectorAll('b[id^="docs-internal-guid"]')) {
    wrapper.replaceWith(...wrapper.childNodes);
  }
  for (const line of body.querySelectorAll('p')) {
    if (!line.textContent.trim() && !line.querySelector('img')) line.replaceChildren();
  }
  for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const text = page.createElement('span');
    text.style.fontWeight = '400';
    text.append(...heading.childNodes);
    heading.append(text);
  }
  // Alone, it names a file of the other program, which no page can read.
  const hidden = body.querySelector<HTMLImageElement>('img[src^="file:"]');
  if (hidden && picture && !body.textContent.trim()) hidden.src = URL.createObjectURL(picture);
  cleanCode(body);
  flattenTables(body);
  listsOfWords(body);
  for (const box of body.querySelectorAll<HTMLInputElement>('li input[type=checkbox]')) {
    Object.assign(box.closest('li')!.dataset, { itemType: 'task', checked: box.defaultChecked });
  }
  for (const table of body.querySelectorAll('table')) partCells(table);
  for (const cell of body.querySelectorAll('td, th')) putLinesInto(cell);
  return head.innerHTML + body.innerHTML;
}

/** Mails and old pages are laid out in tables, which are none for who reads them; those within cells are lines. */
function flattenTables(body: HTMLElement): void {
  for (const table of body.querySelectorAll('table')) {
    const rows = [...table.rows];
    const isLayout =
      rows.every(({ cells }) => cells.length < 2) && (rows.length < 2 || table.querySelector('table'));
    if (!isLayout && !table.parentElement!.closest('td, th')) continue;
    const lines = rows.map(({ cells }) => {
      const line = body.ownerDocument.createElement('div');
      for (const [at, cell] of [...cells].entries()) line.append(at > 0 ? ' ' : '', ...cell.childNodes);
      return line;
    });
    table.replaceWith(...lines);
  }
}

/**
 * A table has one row of heads, the first. No cell reaches over several columns or rows: the others stay in theirs only
 * beside empty ones.
 */
function partCells(table: HTMLTableElement): void {
  if (table.rows.length === 1)
    table.insertRow().append(...[...table.rows[0]!.cells].map(cell => cell.cloneNode()));
  const rows = [...table.rows];
  for (const [at, row] of rows.entries()) {
    const newCells = (count: number) =>
      Array.from({ length: count }, () => table.ownerDocument.createElement(at === 0 ? 'th' : 'td'));
    for (let next = row.cells[0]; next; ) {
      const { colSpan, rowSpan, cellIndex, style, childNodes } = next;
      const [cell, ...beside] = newCells(colSpan);
      cell!.style.textAlign = style.textAlign;
      cell!.append(...childNodes);
      next.replaceWith(cell!, ...beside);
      for (const below of rows.slice(at + 1, at + rowSpan)) {
        const behind = below.cells[cellIndex];
        if (behind) behind.before(...newCells(colSpan));
        else below.append(...newCells(colSpan));
      }
      next = row.cells[cellIndex + colSpan];
    }
  }
}

/** A cell has lines, and no paragraphs or lists. */
function putLinesInto(cell: Element): void {
  const hasText = (node: ChildNode | null) => node !== null && node.textContent!.trim() !== '';
  for (const block of cell.querySelectorAll(IN_CELL)) {
    const lineBreak = () => block.ownerDocument.createElement('br');
    if (hasText(block.previousSibling)) block.before(lineBreak());
    if (hasText(block.nextSibling)) block.after(lineBreak());
    block.replaceWith(...block.childNodes);
  }
}
