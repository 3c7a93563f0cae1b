import { pathToFileURL } from 'node:url';
import type { ContentPart } from '../llm/types.ts';
import type { PictureFile, SessionEvent, UserMessage } from './logTypes.ts';

/** No vendor takes requests that are much larger. */
const MAX_TOTAL_BYTES = 20 * 1024 * 1024;
/** An older record doesn't know the file. */
const LEFT_OUT = '[图片已省略：一次请求放不下]';

type Picture = PictureFile | string;

/**
 * How many pictures of each message a request has room for: the newest of the whole conversation. That changes with new
 * pictures alone, so that other requests begin like the one before.
 */
export function countCarried(events: readonly SessionEvent[]): Map<SessionEvent, number> {
  const carried = new Map<SessionEvent, number>();
  let left = MAX_TOTAL_BYTES;
  for (const event of events.toReversed()) {
    if (event.type !== 'user/message' || !event.images?.length) continue;
    const firstLeftOut = event.images.findLastIndex(picture => {
      left -= bytesOf(picture);
      return left < 0;
    });
    carried.set(event, event.images.length - 1 - firstLeftOut);
  }
  return carried;
}

/** The base64 of a data URL holds three bytes in four characters. */
const bytesOf = (picture: Picture): number =>
  typeof picture === 'string' ? picture.length * 0.75 : picture.bytes;

export const toPart = (picture: Picture): ContentPart => ({
  type: 'image_url',
  image_url: { url: typeof picture === 'string' ? picture : pathToFileURL(picture.path).href },
});

export const toMention = (picture: Picture): string =>
  typeof picture === 'string' ? LEFT_OUT : picture.mention;

/** What names the pictures of a message where nobody sees them. */
export const picturesNamedIn = ({ images = [] }: Pick<UserMessage, 'images'>): string[] =>
  images.flatMap(picture => (typeof picture === 'string' ? [] : picture.mention)).filter(Boolean);
