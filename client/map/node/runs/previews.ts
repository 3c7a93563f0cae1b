import type { OutputFile } from '../../../../server/shared/records/nodeRuns.ts';
import { decode } from '../../../shared/addresses.ts';

const MAX_BYTES = 2 * 1024 * 1024;
const PICTURES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg'];
const MARKDOWN = ['md', 'markdown'];
const TEXTS = ['txt', 'json', 'csv', 'log', 'js', 'ts', 'py', 'yaml', 'yml', 'html', 'css', 'xml'];

/** Without a dot, all of the name; that of its folder never counts. */
export const extensionOf = (name: string): string => /[^./]*$/.exec(name)![0].toLowerCase();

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

const PICTURE_BESIDE = /(!\[[^[\]]*\]\()(?!\/|#|[a-z][a-z+.-]*:)([^)\s]+)/gi;

/** A Markdown text whose pictures are found, too, where it names them by their place beside its own file. */
export function withPictures(text: string, name: string, addressOf: (name: string) => string): string {
  const file = `file:///${name.split('/').map(encodeURIComponent).join('/')}`;
  return text.replace(PICTURE_BESIDE, (all, start: string, path: string) => {
    const picture = URL.canParse(path, file) && decode(new URL(path, file).pathname.slice(1));
    return picture ? start + addressOf(picture) : all;
  });
}
