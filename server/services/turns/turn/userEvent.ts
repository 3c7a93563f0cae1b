import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { MAX_PICTURE_BYTES } from '../../../runtime/llm/index.ts';
import type {
  NewSessionEvent,
  PictureFile,
  SessionEvent,
  UserMessage,
} from '../../../runtime/session/types.ts';
import { mentionFile } from '../../../shared/rules/messages/chatMessage.ts';
import { currentPath } from '../../../storage/places.ts';
import { currentTime } from '../prompt/currentTime.ts';
import type { TurnMessage } from '../turnMessage.ts';
import { nameUploads } from './nameUploads.ts';

/** The message as the model gets it, with its pictures. */
export function userEvent({
  content,
  imagePaths = [],
  messageId,
}: TurnMessage): UserMessage & { eventId?: string } {
  const pictures = imagePaths.flatMap(path => findPicture(path, content) ?? []);
  const images = pictures.filter(isShown);
  const files = pictures.filter(picture => !isShown(picture)).map(({ mention }) => mention);
  return {
    type: 'user/message',
    content: [nameUploads(content), ...files].filter(Boolean).join(' '),
    eventId: messageId,
    ...(images.length > 0 && { images }),
  };
}

/** Larger pictures are files like any other. */
const isShown = ({ bytes }: PictureFile) => bytes <= MAX_PICTURE_BYTES;

/** Those that a model can be shown. */
export const findPictures = (paths: string[]): PictureFile[] =>
  paths.flatMap(path => findPicture(path) ?? []).filter(isShown);

/** The message that begins a turn, with what the model reads beside it. */
export const beginTurn = (message: TurnMessage, record: string | null = null): NewSessionEvent => ({
  ...userEvent(message),
  beside: [currentTime(), record].filter(Boolean).join('\n\n'),
});

/** What can't be found, or is no file, is left out. */
function findPicture(imagePath: string, content = ''): PictureFile | null {
  try {
    const path = currentPath(resolve(imagePath));
    const stats = statSync(path);
    const mention = mentionFile(path);
    if (!stats.isFile()) return null;
    return { path, bytes: stats.size, mention: content.includes(mention) ? '' : nameUploads(mention) };
  } catch {
    return null;
  }
}

/**
 * The earlier events with the current message at the end, once: callers may hand over a history that already
 * ends with it, and the store may have it from when it was accepted.
 */
export function withUserEvent(
  events: readonly NewSessionEvent[],
  current: NewSessionEvent,
): NewSessionEvent[] {
  const last = events.at(-1);
  const isCurrent =
    last?.type === 'user/message' &&
    (last.eventId ? last.eventId === current.eventId : nameUploads(last.content ?? '') === current.content);
  return isCurrent ? [...events.slice(0, -1), { ...last, ...current }] : [...events, current];
}

export function complete(event: NewSessionEvent, index: number): SessionEvent {
  return { timestamp: new Date().toISOString(), ...event, seq: index + 1 };
}
