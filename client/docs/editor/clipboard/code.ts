/** How pages tell in which language a piece of code is written: of the code itself, or of what is around it. */
const LANGUAGE = /(?:^|\s)(?:lang(?:uage)?|highlight-source)-([\w+#-]+)/;

/** Pasted code has the lines that pages show, and nothing of what they show beside it. */
export function cleanCode(body: HTMLElement): void {
  for (const part of body.querySelectorAll<HTMLElement>('code:has(div), [style*="white-space: pre"]')) {
    if (part.closest('pre') || !isCode(part)) continue;
    // Of code that was selected in the midst, browsers copy the words alone, with their look.
    const block = body.ownerDocument.createElement('pre');
    part.before(block);
    while (block.nextSibling && isCode(block.nextSibling)) block.append(block.nextSibling);
    if (!linesIn(block).trimEnd().includes('\n')) block.replaceWith(...block.childNodes);
  }
  for (const code of body.querySelectorAll('pre')) {
    // The editor looks for the language in a place of its own.
    const places = [code, code.querySelector('code'), code.parentElement];
    const language = places.map(place => LANGUAGE.exec(place?.className ?? '')?.[1]).find(Boolean);
    if (language) code.dataset.language ??= language;
    if (isBar(code.previousElementSibling)) code.previousElementSibling!.remove();
    for (const part of [...code.children]) if (isBar(part)) part.remove();
    const parts = code.querySelectorAll('code');
    code.textContent = linesIn(parts.length === 1 ? parts[0]! : code).replace(/\n$/, '');
  }
  for (const table of body.querySelectorAll('table')) {
    const [numbers, code, ...others] = table.rows.length === 1 ? table.rows[0]!.cells : [];
    if (!code?.querySelector('pre') || others.length > 0) continue;
    if (/^[\d\s]+$/.test(numbers!.textContent)) table.replaceWith(...code.childNodes);
  }
}

const isCode = (node: ChildNode): boolean =>
  node instanceof HTMLElement
    ? node.localName === 'code' || /mono|courier|consolas|menlo/i.test(node.style.fontFamily)
    : !node.textContent?.trim();

/** What stands above code: its language, and a button that copies it. */
const isBar = (element: Element | null): boolean =>
  Boolean(element?.matches('button, :has(button)')) && !element!.querySelector('code, pre, p');

/** The text of an element, with a line for each block in it. */
function linesIn(element: Element): string {
  let text = '';
  let isBehindLine = false;
  for (const child of element.childNodes) {
    if (child instanceof Text) {
      // Between blocks, a line end is none that anybody sees.
      if (!isBehindLine || child.data !== '\n') text += child.data;
      continue;
    }
    if (!(child instanceof Element)) continue;
    isBehindLine = child.matches('div, p, li, tr, code, [style*="display: block"]');
    if (!isBehindLine) {
      text += child.localName === 'br' ? '\n' : linesIn(child);
      continue;
    }
    if (text && !text.endsWith('\n')) text += '\n';
    text += `${linesIn(child).replace(/\n$/, '')}\n`;
  }
  return text;
}
