import { promiseTimeout } from '@vueuse/core';

/** An input method that says nothing more holds nobody up. */
const PATIENCE_MS = 10_000;

let word: PromiseWithResolvers<void> | null = null;
document.addEventListener('compositionstart', () => {
  word ??= Promise.withResolvers();
});
document.addEventListener('compositionend', () => {
  word?.resolve();
  word = null;
});

/**
 * Waits for the end of a word that is being composed, as in Chinese. When others change the paragraph around it
 * meanwhile, browsers leave its beginning there a second time.
 */
export async function whenComposed(): Promise<void> {
  if (word) await Promise.race([word.promise, promiseTimeout(PATIENCE_MS)]);
}
