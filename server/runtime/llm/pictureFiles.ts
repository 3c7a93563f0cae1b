import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { currentPath } from '../../storage/places.ts';
import { requestBody } from './requestBody.ts';
import type { ContentPart, LlmRequest, WireMessage } from './types.ts';

/** Models are told where larger ones are. */
export const MAX_PICTURE_BYTES = 10 * 1024 * 1024;
/** What is encoded before others have their turn; base64 takes three bytes at a time. */
const PORTION = 3 * 256 * 1024;

const isPicture = (part: ContentPart) => part.type === 'image_url';
const addressOf = (part: ContentPart) => (part.type === 'image_url' ? part.image_url.url : '');
const partsOf = ({ content }: WireMessage) => (Array.isArray(content) ? content : []);

export const hasPictures = (messages: WireMessage[]): boolean => messages.flatMap(partsOf).some(isPicture);

/**
 * A request as it is sent, with the pictures that it names by their files; one that is gone is left out. They never become
 * a part of one long text, which would hold up everybody else.
 */
export async function completeBody(request: LlmRequest): Promise<string | Blob> {
  const files = new Map<string, Buffer[] | null>();
  for (const address of request.messages.flatMap(partsOf).map(addressOf)) {
    if (address.startsWith('file:') && !files.has(address)) files.set(address, await readPicture(address));
  }
  if (files.size === 0) return requestBody(request);

  const place = randomUUID();
  const inPlace: Buffer[][] = [];
  const fill = (part: ContentPart): ContentPart | [] => {
    const picture = files.get(addressOf(part));
    if (picture) inPlace.push(picture);
    return picture ? { type: 'image_url', image_url: { url: place } } : picture === null ? [] : part;
  };
  const messages = request.messages.map(message => {
    if (!Array.isArray(message.content)) return message;
    const parts = message.content.flatMap(fill);
    return { ...message, content: parts.some(isPicture) ? parts : textOf(parts) };
  });
  const [start = '', ...others] = requestBody({ ...request, messages }).split(place);
  return new Blob([start, ...others.flatMap((text, index) => [...inPlace[index]!, text])]);
}

/** Some models take nothing but a text where there is no picture. */
const textOf = (parts: ContentPart[]) =>
  parts.map(part => (part.type === 'text' ? part.text : '')).join('\n');

/** The data URL in pieces. */
async function readPicture(fileUrl: string): Promise<Buffer[] | null> {
  try {
    const file = currentPath(fileURLToPath(fileUrl));
    const { size } = await stat(file);
    if (size > MAX_PICTURE_BYTES) return null;
    const extension = extname(file).slice(1).toLowerCase() || 'png';
    const type = extension === 'jpg' ? 'jpeg' : extension;
    const bytes = await readFile(file);
    const pieces = [Buffer.from(`data:image/${type};base64,`)];
    for (let at = 0; at < bytes.length; at += PORTION) {
      pieces.push(Buffer.from(bytes.toString('base64', at, at + PORTION), 'latin1'));
      await setImmediate();
    }
    return pieces;
  } catch (error) {
    console.warn(`[LLM] A picture can't be read, and is left out: ${(error as Error).message}`);
    return null;
  }
}
