/** A text as it stands in Markdown, in which none of its signs is one. */
export const plainMarkdown = (text: string): string =>
  text.replaceAll(/[\\`*_[\]<>&$~|]/g, sign => `&#${sign.codePointAt(0)};`);
