import type { Directive } from 'vue';
import { requestBlob } from '../../../shared/api/files.ts';
import { authorization } from '../../../shared/api/request.ts';

const IMAGES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'avif', 'bmp'];
const VIDEOS = ['mp4', 'webm', 'mov', 'm4v'];

/** How a file can be shown, by the end of its name. */
export function mediaKind(path: string): 'image' | 'video' | 'file' {
  const extension = path.split('.').at(-1)!.toLowerCase();
  if (IMAGES.includes(extension)) return 'image';
  return VIDEOS.includes(extension) ? 'video' : 'file';
}

/**
 * `<video v-video="address">` Browsers send no API key for videos. Without one they load what they play; with one the
 * whole file is read here.
 */
export const vVideo: Directive<HTMLVideoElement, string> = {
  async mounted(video, { value }) {
    if (!authorization().Authorization) {
      video.src = value;
      return;
    }
    try {
      video.src = URL.createObjectURL(await requestBlob(value));
    } catch {
      video.dispatchEvent(new Event('error'));
    }
  },
  unmounted: video => URL.revokeObjectURL(video.src),
};
