/** A Markdown text without the `name: value` lines at its head. */
export const withoutFrontMatter = (markdown: string): string =>
  markdown.replace(/^\s*---[^\S\n]*\n(?=[a-z][\w-]*:)[\s\S]*?\n---[^\S\n]*(?:\n|$)/i, '').trimStart();
