/** Only a mail server knows which addresses there are; this is what all of them look like. */
export const isMailAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+$/.test(text.trim());

const WITH_NAME = /^([^<]*)<([^<>]*)>$/;

/** Reads `"Li, Wei" <li@example.org>`, or an address alone. */
export function readPerson(text: string): { name?: string; address: string } {
  const [, name = '', address = ''] = WITH_NAME.exec(text.trim()) ?? [];
  if (!address.trim()) return { address: text.trim() };
  return { name: name.trim().replace(/^"(.*)"$/, '$1'), address: address.trim() };
}
