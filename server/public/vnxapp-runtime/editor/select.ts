/** Lets the user select a component of the page in the editor, which then shows its settings. */
export function selectable(card: HTMLElement, id: string, type: string): void {
  card.dataset.vnxNodeId = id;
  card.dataset.vnxComponent = type;
  card.tabIndex = 0;
  card.addEventListener('click', event => {
    event.stopPropagation();
    for (const other of document.querySelectorAll('.vnx-editor-selected')) {
      other.classList.remove('vnx-editor-selected');
    }
    card.classList.add('vnx-editor-selected');
    window.vnx?._editor({ type: 'select', id });
  });
  card.addEventListener('keydown', event => {
    if (event.target !== card || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    card.click();
  });
}
