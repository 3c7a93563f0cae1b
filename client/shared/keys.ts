/**
 * Whether this key press is an Enter that means "go". While an input method composes, Enter only takes over the
 * word; some browsers report that press after the composition has ended, with the key code 229.
 */
export function isEnter(event: KeyboardEvent): boolean {
  return event.key === 'Enter' && !event.isComposing && event.keyCode !== 229;
}
