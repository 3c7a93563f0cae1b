/** A text without its middle, where it is too long: what it is about stands at its beginning, and questions at its end. */
export const withoutMiddle = (text: string, maxChars: number): string =>
  text.length > maxChars ? `${text.slice(0, maxChars / 2)} … ${text.slice(-maxChars / 2)}` : text;
