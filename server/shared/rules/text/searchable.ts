/** A text as searches compare it: in small letters, and each with its accent as one sign. Macs store names in two. */
export const searchable = (text: string): string => text.normalize('NFC').toLowerCase();
