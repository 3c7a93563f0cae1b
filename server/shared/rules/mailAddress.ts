/** Only a mail server knows which addresses there are; this is what all of them look like. */
export const isMailAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+$/.test(text.trim());
