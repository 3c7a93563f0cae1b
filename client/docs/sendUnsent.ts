/*
 * Sends kept texts to the backend, each merged with what its document holds by then. Every kept
 * text gets a loop of its own, which waits its turn through onceClosed, sends, and pauses after a
 * failure. A text is dropped only once it is stored or its document is gone, so what fails stays
 * for the next round.
 */
import { promiseTimeout } from '@vueuse/core';
import { plainTitle } from '../../server/shared/rules/text/docTitle.ts';
import { textVersion } from '../../server/shared/rules/text/textVersion.ts';
import { api, isMissing, isRefusedWith } from '../shared/api/index.ts';
import { mergeTexts } from '../shared/editing/mergeTexts.ts';
import { translate as t } from '../shared/i18n.ts';
import { useToast } from '../shared/toast.ts';
import { baseOf, onceClosed, type UnsentText, unsentTexts } from './unsentTexts.ts';

const RETRY_MS = 10_000;

/** Saves what closed windows couldn't, whatever screen is shown here: agents go on with the documents. */
export function sendUnsentTexts(): void {
  // Keys of the texts that have a loop running, so that a storage event doesn't start a second
  // one.
  const waiting = new Set<string>();
  async function take(text: UnsentText): Promise<void> {
    waiting.add(text.key);
    await onceClosed(text.window, () => send(text)).catch(() => promiseTimeout(RETRY_MS));
    waiting.delete(text.key);
    if (text.read()) void take(text);
  }
  const look = () => {
    for (const text of unsentTexts.all()) if (!waiting.has(text.key)) void take(text);
  };
  // Browsers send storage events only for changes made in other windows, so what is already there
  // needs this first look.
  look();
  window.addEventListener('storage', look);
}

async function send(unsent: UnsentText): Promise<void> {
  // If the document has changed in between, the loop goes round and merges again with its new
  // text. Other errors leave it and lead to the pause in take.
  while (unsent.read()) {
    try {
      await store(unsent);
      unsent.drop();
    } catch (error) {
      if (isMissing(error)) unsent.drop();
      else if (!isRefusedWith(error, 'DOC_CHANGED')) throw error;
    }
  }
}

async function store({ docId, window, read }: UnsentText): Promise<void> {
  const text = read()!;
  const { title, content: theirs, lastSave } = await api.getDoc(docId, window);
  // Earlier releases have kept what was sent last without a number: it is known by its text.
  const base = (text.sent as unknown) === theirs ? theirs : baseOf(text, lastSave);
  const merged = mergeTexts({ base, mine: text.content, theirs }, 'both');
  if (merged.text === theirs) return;
  // Names the text that the merge was made with, so that a document changed since then can be
  // refused instead of overwritten.
  const replaces = textVersion(theirs);
  await api.updateDoc(docId, { content: merged.text, replaces, window, save: text.save });
  if (merged.isContested) useToast().toast.warn(t('docs.toast.contested', { title: plainTitle(title) }), 0);
}
