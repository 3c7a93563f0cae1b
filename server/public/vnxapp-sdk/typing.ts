/** Answers whether there is something on the page that its user has written or chosen. */
export function noteTyping(): () => boolean {
  const fields = new Set<Element>();
  const note = (event: Event) => {
    const [field] = event.composedPath();
    if (event.isTrusted && field instanceof Element) fields.add(field);
  };
  window.addEventListener('input', note, { capture: true });
  return () => [...fields].some(field => field.isConnected && textIn(field) !== '');
}

const textIn = (field: Element): string =>
  'value' in field ? String(field.value) : (field.textContent ?? '').trim();
