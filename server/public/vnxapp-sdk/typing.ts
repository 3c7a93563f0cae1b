/** Knows what the user of a page has written or chosen there, and where they are. */
export function followTyping() {
  const fields = new Set<Element>();
  let last: EventTarget | undefined;
  const note = (event: Event) => {
    const [field] = event.composedPath();
    if (event.isTrusted && field instanceof Element) fields.add(field);
  };
  const noteFocus = (event: Event) => {
    [last] = event.composedPath();
  };
  window.addEventListener('input', note, { capture: true });
  window.addEventListener('focusin', noteFocus, { capture: true });
  return {
    isTyped: () => [...fields].some(field => field.isConnected && textIn(field) !== ''),
    goOn(): void {
      if (!(last instanceof HTMLElement)) return;
      // It may still pass for the one that has the keyboard.
      window.focus();
      last.blur();
      last.focus({ preventScroll: true });
    },
  };
}

const textIn = (field: Element): string =>
  'value' in field ? String(field.value) : (field.textContent ?? '').trim();
