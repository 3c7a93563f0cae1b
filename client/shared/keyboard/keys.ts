/**
 * Whether this key press is for an input method, which composes a word. Some browsers report the last one after the
 * composition has ended, with the key code 229.
 */
export const isForInputMethod = ({ isComposing, keyCode }: KeyboardEvent): boolean =>
  isComposing || keyCode === 229;

/** Whether this key press is an Enter that means "go", and doesn't only take over a composed word. */
export const isEnter = (event: KeyboardEvent): boolean => event.key === 'Enter' && !isForInputMethod(event);
