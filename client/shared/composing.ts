import { promiseTimeout } from '@vueuse/core';

/** An input method that says nothing more holds nobody up. */
const PATIENCE_MS = 10_000;
const CHECK_MS = 100;

/** What is being composed, and where: the end of a word isn't told when its field is taken out of the page. */
let word: (PromiseWithResolvers<void> & { field: Node }) | null = null;
document.addEventListener('compositionstart', ({ target }) => {
  if (!word?.field.isConnected) word = { ...Promise.withResolvers(), field: target as Node };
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
  for (let waited = 0; word?.field.isConnected && waited < PATIENCE_MS; waited += CHECK_MS) {
    await Promise.race([word.promise, promiseTimeout(CHECK_MS)]);
  }
}
