import type { OutputFile } from '../../../../server/shared/records/nodeRuns.ts';

const MAX_BYTES = 2 * 1024 * 1024;
const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg'];
const MARKDOWN = ['md', 'markdown'];
const TEXTS = ['txt', 'json', 'csv', 'log', 'js', 'ts', 'py', 'yaml', 'yml', 'html', 'css', 'xml'];

/** Without a dot, all of the name. */
export const extensionOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1).toLowerCase();

/** How a file is shown; one that can't be is `unknown`. */
export function previewOf({
  name,
  size,
}: OutputFile): 'picture' | 'markdown' | 'text' | 'tooLarge' | 'unknown' {
  const extension = extensionOf(name);
  if (PICTURES.includes(extension)) return 'picture';
  const isMarkdown = MARKDOWN.includes(extension);
  if (!isMarkdown && !TEXTS.includes(extension)) return 'unknown';
  if (size > MAX_BYTES) return 'tooLarge';
  return isMarkdown ? 'markdown' : 'text';
}
