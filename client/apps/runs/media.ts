/*
 * Picks the links to known media and document types out of a run's text, judging each by its
 * extension alone. Links with any other ending are dropped.
 */
import { decode } from '../../shared/addresses.ts';

const KINDS = {
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp'],
  video: ['mp4', 'webm', 'mov', 'm4v'],
  audio: ['mp3', 'wav', 'ogg', 'm4a', 'flac'],
  file: ['pdf', 'doc', 'docx', 'xls', 'xlsx', 'ppt', 'pptx', 'csv', 'zip', 'txt', 'md', 'json'],
};

export interface MediaLink {
  kind: keyof typeof KINDS;
  url: string;
  name: string;
}

/** What the result of a run links to that can be shown or taken, each once. */
export function extractMediaLinks(text: string): MediaLink[] {
  // The set drops exact repeats and keeps first-seen order; a text without links gives null, which
  // makes an empty set.
  const links = new Set(text.match(/https?:\/\/[^\s)"'<>\]]+/g));
  return [...links].flatMap(url => {
    // Query and fragment go first, so Clip.MP4?t=5 yields the extension mp4 and the kind video,
    // while url keeps the whole link.
    const path = url.replace(/[?#].*/s, '');
    const extension = /\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? '';
    const kind = (Object.keys(KINDS) as MediaLink['kind'][]).find(kind => KINDS[kind].includes(extension));
    return kind ? [{ kind, url, name: decode(path.split('/').at(-1)!) || url }] : [];
  });
}
