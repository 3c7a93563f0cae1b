import { fileNames } from '../../../models/uploadedFiles.ts';
import { splitMentions } from '../../../shared/rules/messages/chatMessage.ts';
import { oneLine } from '../../../shared/rules/text/oneLine.ts';

const STORED_NAME = /[^\\/]+$/;
const UNNAMED = /\[已上传文件: ((?:(?!\[已上传文件: )[^\]\n]){1,4096})\](?!（)/g;

/**
 * The user's words with what their files are called: they are stored under names of the backend's own, by which nobody
 * could tell what the user means by "the price list".
 */
export function nameUploads(text: string): string {
  const { paths } = splitMentions(text);
  if (paths.length === 0) return text;
  const keyOf = (path: string) => `uploads/${STORED_NAME.exec(path)?.[0]}`;
  const names = fileNames(paths.map(keyOf));
  return text.replace(UNNAMED, (mention, path) => {
    const name = names[keyOf(path)];
    return name ? `${mention}（${oneLine(name, 200)}）` : mention;
  });
}
