interface FileOfMail {
  contentId: string | null;
  mimeType: string;
  available: boolean;
}

/** The pictures that the text of a mail shows by itself; whatever else came with it counts as an attached file. */
export function inlinePictures<File extends FileOfMail>(html: string, files: File[]): File[] {
  const shown = new Set(
    [...html.matchAll(/\bcid:([^"'\s<>]{1,998})/gi)].map(([, id = '']) => contentId(decoded(id))),
  );
  return files.filter(
    ({ contentId: id, mimeType, available }) =>
      id && available && mimeType.startsWith('image/') && shown.has(contentId(id)),
  );
}

/** Without the angle brackets that it has in the head of an attachment. */
export const contentId = (text: string): string => text.replace(/^</, '').replace(/>$/, '');

export function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
