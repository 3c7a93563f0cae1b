/** Word processors write the items of a list as paragraphs that name the list and how deep they stand in it. */
const DEPTH = /mso-list:[^;]*\blevel(\d+)/i;
/** What they show before an item, which lists have by themselves. */
const SIGN = /mso-list:\s*ignore/i;
const MORE_OF_ITEM = /\bMsoListParagraph/;

/** Makes lists of such paragraphs. */
export function listsOfWords(body: HTMLElement): void {
  joinSingleLists(body);
  let open: { list: HTMLElement; depth: number }[] = [];
  for (const paragraph of body.querySelectorAll('p')) {
    const depth = Number(DEPTH.exec(paragraph.getAttribute('style') ?? '')?.[1] ?? 0);
    if (paragraph.previousElementSibling !== open[0]?.list) open = [];
    if (!depth) {
      if (MORE_OF_ITEM.test(paragraph.className)) open.at(-1)?.list.lastElementChild?.append(paragraph);
      continue;
    }
    const sign = [...paragraph.querySelectorAll('[style]')].find(part =>
      SIGN.test(part.getAttribute('style')!),
    );
    const number = /^\W*(\d+|[a-z]+)[.)]/i.exec(sign?.textContent ?? '')?.[1];
    sign?.remove();
    const kind = number ? 'ol' : 'ul';
    while (open.length > 0 && open.at(-1)!.depth > depth) open.pop();
    const last = open.at(-1);
    if (last?.depth === depth && last.list.localName !== kind) open.pop();
    if (open.at(-1)?.depth !== depth) {
      const list = body.ownerDocument.createElement(kind);
      if (Number(number) > 1) list.setAttribute('start', number!);
      const above = open.at(-1)?.list.lastElementChild;
      if (above) above.append(list);
      else paragraph.before(list);
      open.push({ list, depth });
    }
    const item = body.ownerDocument.createElement('li');
    item.append(...paragraph.childNodes);
    open.at(-1)!.list.append(item);
    paragraph.remove();
  }
}

/** In browsers, they give each item a list of its own. */
function joinSingleLists(body: HTMLElement): void {
  for (const wrapper of body.querySelectorAll('.ListContainerWrapper')) {
    const items = [...wrapper.querySelectorAll('li')].map(item => {
      const paragraph = body.ownerDocument.createElement('p');
      const list = item.parentElement!;
      paragraph.setAttribute('style', `mso-list:l0 level${item.dataset.ariaLevel ?? 1}`);
      if (list.localName === 'ol') {
        const sign = body.ownerDocument.createElement('span');
        sign.setAttribute('style', 'mso-list:Ignore');
        sign.textContent = `${list.getAttribute('start') ?? 1}.`;
        paragraph.append(sign);
      }
      // A blank that stands for the end of the paragraph.
      item.querySelector('.EOP')?.remove();
      paragraph.append(...(item.querySelector('p') ?? item).childNodes);
      return paragraph;
    });
    wrapper.replaceWith(...items);
  }
}
