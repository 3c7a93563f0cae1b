const ACCENTS = /[\u0300-\u036f]/g;

/** A text without accents and capitals, for putting texts in the order in which people look for them. */
export const foldText = (text: string): string =>
  text.normalize('NFD').replace(ACCENTS, '').normalize('NFC').toLowerCase();
