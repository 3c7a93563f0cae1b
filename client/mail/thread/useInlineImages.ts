import { onBeforeUnmount, type Ref, shallowRef, watch } from 'vue';
import type { MailMessage } from '../../../server/shared/records/mail.ts';
import { contentId, inlinePictures } from '../../../server/shared/rules/text/inlinePictures.ts';
import { api } from '../../shared/api/index.ts';
import { newestOnly } from '../../shared/live/newest.ts';

/** The pictures that came with a mail, as addresses of this page by their content ids. */
export function useInlineImages(
  message: () => Pick<MailMessage, 'html' | 'attachments'>,
): Ref<ReadonlyMap<string, string>> {
  const images = shallowRef<ReadonlyMap<string, string>>(new Map());
  let made: string[] = [];
  const begin = newestOnly();

  function release(): void {
    begin();
    for (const address of made) URL.revokeObjectURL(address);
    made = [];
  }

  async function load(): Promise<void> {
    release();
    const isNewest = begin();
    const { html, attachments } = message();
    const wanted = inlinePictures(html, attachments);
    if (wanted.length === 0) return;
    const files = await Promise.all(
      wanted.map(async ({ id, contentId: cid }) => {
        const file = await api.downloadMailAttachment(id);
        return { cid: contentId(cid!), file };
      }),
    ).catch(() => []);
    if (!isNewest()) return;
    const pictures = files.filter(({ file }) => file.type.startsWith('image/'));
    images.value = new Map(pictures.map(({ cid, file }) => [cid, URL.createObjectURL(file)]));
    made = [...images.value.values()];
  }

  // Asked by their content, as every look for news brings a new object of the same mail.
  watch(
    () => [message().html, ...message().attachments.map(({ id, available }) => `${id} ${available}`)].join(),
    load,
    {
      immediate: true,
    },
  );
  onBeforeUnmount(release);
  return images;
}
