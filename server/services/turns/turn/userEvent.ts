import { readFileSync, statSync } from 'node:fs';
import { extname, resolve } from 'node:path';
import type { NewSessionEvent, SessionEvent, UserMessage } from '../../../runtime/session/types.ts';
import { currentTime } from '../prompt/currentTime.ts';
import type { TurnMessage } from '../turnMessage.ts';
import { nameUploads } from './nameUploads.ts';

const MAX_IMAGE_BYTES = 10 * 1024 * 1024;

/** The message as the model gets it, with its pictures. */
export function userEvent({
  content,
  imagePaths = [],
  messageId,
}: TurnMessage): UserMessage & { eventId?: string } {
  const images = imagePaths.flatMap(path => readImage(path) ?? []);
  const named = nameUploads(content);
  return { type: 'user/message', content: named, eventId: messageId, ...(images.length > 0 && { images }) };
}

/** The message that begins a turn, with what the model reads beside it. */
export const beginTurn = (message: TurnMessage, record: string | null = null): NewSessionEvent => ({
  ...userEvent(message),
  beside: [currentTime(), record].filter(Boolean).join('\n\n'),
});

/** A picture that is missing, too large or no file is left out. */
function readImage(path: string): string | null {
  try {
    const file = resolve(path);
    const stats = statSync(file);
    if (!stats.isFile() || stats.size > MAX_IMAGE_BYTES) return null;
    const extension = extname(file).slice(1).toLowerCase() || 'png';
    const type = extension === 'jpg' ? 'jpeg' : extension;
    return `data:image/${type};base64,${readFileSync(file).toString('base64')}`;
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
    nameUploads(last.content ?? '') === current.content &&
    (!last.eventId || last.eventId === current.eventId);
  return isCurrent ? [...events.slice(0, -1), { ...last, ...current }] : [...events, current];
}

export function complete(event: NewSessionEvent, index: number): SessionEvent {
  return { timestamp: new Date().toISOString(), ...event, seq: index + 1 };
}
