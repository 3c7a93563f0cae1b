import type { Attachment, Quote, SendMessageBody } from '../../../server/shared/records/chat.ts';
import { mentionFile, splitMentions } from '../../../server/shared/rules/messages/chatMessage.ts';
import type { ChatSession } from './records.ts';

export interface SendOptions {
  /** Those of the waiting files that belong to the message; all of them, when missing. */
  files?: Attachment[];
  /** Whether the agent's running turn is interrupted; a crew's always is. */
  preempt?: boolean;
  quote?: Quote;
  /** What the agent reads instead of the text. */
  actualMessage?: string;
  /** What the conversation shows instead of the text. */
  userVisibleText?: string;
}

/** A message as it leaves the composer. */
export interface Outgoing {
  /** What the agent or crew reads. */
  content: string;
  images: Attachment[];
  /** What the conversation shows. */
  shown: NonNullable<SendMessageBody['shown']> & { text: string };
}

/** What becomes of a text and the files that go with it. */
export function composeMessage(
  { type, files }: Pick<ChatSession, 'type' | 'files'>,
  text: string,
  { quote, actualMessage = text, userVisibleText }: SendOptions,
): Outgoing {
  const images = files.filter(({ isImage }) => isImage);
  const visible = splitMentions(userVisibleText ?? text);
  // Somebody may have copied a message with the files that it names.
  const isNamed = ({ path }: Attachment) => visible.paths.includes(path);
  const copied = visible.paths.filter(path => !files.some(file => file.path === path)).map(fileAt);
  const attachments = [...files, ...copied];
  // Crews take no pictures, but their members can open files. Who is to plan work has to say where a picture is. And nobody is
  // given a message without words.
  const isCommand = userVisibleText !== undefined;
  const isOpened = ({ isImage }: Attachment) => !isImage || type === 'crew' || isCommand || !actualMessage;
  const mentions = files
    .filter(file => isOpened(file) && !isNamed(file))
    .map(({ path }) => mentionFile(path));
  return {
    content: [actualMessage, ...mentions].filter(Boolean).join(' '),
    images,
    shown: {
      text: visible.text,
      ...(quote && { quote }),
      ...(attachments.length > 0 && { attachments }),
    },
  };
}

export const fileAt = (path: string): Attachment => ({
  path,
  name: path.split(/[\\/]/).at(-1)!,
  isImage: /\.(png|jpe?g|gif|webp|bmp|svg|ico)$/i.test(path),
});
