/** An element with its members set; texts among the children are shown as they are. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  members: Partial<HTMLElementTagNameMap[Name]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const made = Object.assign(document.createElement(name), members);
  made.append(...children);
  return made;
}

export const errorBox = (text: string): HTMLElement =>
  element('div', { className: 'vnx-error-box', role: 'alert' }, text);
