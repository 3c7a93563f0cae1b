import { type ComputedRef, computed } from 'vue';
import type { MailMessage } from '../../../server/shared/records/mail.ts';
import { cleanMailHtml } from './cleanHtml.ts';
import { frameDocument } from './frameDocument.ts';
import { plainTextBody } from './plainText.ts';
import { useInlineImages } from './useInlineImages.ts';

export type ShownMail = Pick<MailMessage, 'html' | 'text' | 'attachments' | 'remoteContentAllowed'>;

/** What a mail says as a document for a frame of its own; `isBlocked` tells that something of it was left out. */
export function useMailDocument(mail: () => ShownMail): {
  source: ComputedRef<string>;
  isBlocked: ComputedRef<boolean>;
} {
  const images = useInlineImages(mail);
  const look = getComputedStyle(document.body);
  const looks = { accent: `rgb(${look.getPropertyValue('--c-accent')})`, font: look.fontFamily };

  // News about the same mail brings a new object with the same texts: these keep it from being cleaned and drawn again.
  const html = computed(() => mail().html);
  const text = computed(() => mail().text);
  const isRemoteAllowed = computed(() => mail().remoteContentAllowed);
  const clean = computed(() =>
    html.value
      ? cleanMailHtml(html.value, { isRemoteAllowed: isRemoteAllowed.value, images: images.value })
      : { html: plainTextBody(text.value), isBlocked: false },
  );
  return {
    source: computed(() =>
      frameDocument(clean.value.html, { isRemoteAllowed: isRemoteAllowed.value, ...looks }),
    ),
    isBlocked: computed(() => clean.value.isBlocked),
  };
}
