import { loadLaterTexts } from './i18n.ts';

/** Brings a part of the page that isn't in the first bundle, with its texts. */
export async function loadLater<Part>(load: () => Promise<Part>): Promise<Part> {
  const [part] = await Promise.all([load(), loadLaterTexts()]);
  return part;
}
