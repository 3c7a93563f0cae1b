const PREFIX = 'vantrel-unsent-doc:';

/** What a window knows of a text that it was writing. */
export interface WrittenText {
  title: string;
  /** With what the user has typed. */
  content: string;
  /** The number of this content: the backend knows the last that it has got from each window. */
  save: number;
  /** What the backend has, as far as the page knows. */
  stored: string;
  /** What was sent last, as long as there is no answer: the backend may have it. */
  sent?: Pick<WrittenText, 'content' | 'save'>;
}

/** What others started from: they may have changed what was sent last, although its answer never came. */
export function baseOf({ content, save, stored, sent }: WrittenText, lastSave?: number): string {
  if (!lastSave) return stored;
  return [{ content, save }, sent].find(text => text?.save === lastSave)?.content ?? stored;
}

/** A text that may not be saved. It is kept by the browser until it is. */
export interface UnsentText {
  key: string;
  docId: string;
  /** Where it was written. */
  window: string;
  read: () => WrittenText | null;
  drop: () => void;
}

/** Each window of the page has a name of its own, also after a reload. */
const ownWindow = crypto.randomUUID();
const lockOf = (window: string) => `vantrel-docs:${window}`;
// The browser frees it, however the window ends.
void navigator.locks?.request(lockOf(ownWindow), () => new Promise(() => {}));

/** Does something once a window is gone, and in one page alone. */
export async function onceClosed(window: string, work: () => Promise<void>): Promise<void> {
  await (navigator.locks ? navigator.locks.request(lockOf(window), work) : work());
}

const keyOf = (docId: string) => `${PREFIX}${docId}:${ownWindow}`;

/** What the next page saves when this window is closed. */
export const unsentTexts = {
  window: ownWindow,
  keep: (docId: string, text: WrittenText): void =>
    tryStorage(() => localStorage.setItem(keyOf(docId), JSON.stringify(text)), undefined),
  drop: (docId: string): void => tryStorage(() => localStorage.removeItem(keyOf(docId)), undefined),
  /** Those of the other windows. */
  all: (): UnsentText[] =>
    tryStorage(() => Object.keys(localStorage), [])
      .filter(key => key.startsWith(PREFIX) && !key.endsWith(ownWindow))
      .map(key => {
        const [docId = '', window = ''] = key.slice(PREFIX.length).split(':');
        return {
          key,
          docId,
          window,
          read: () => tryStorage(() => JSON.parse(localStorage.getItem(key) ?? 'null'), null),
          drop: () => localStorage.removeItem(key),
        };
      }),
};

/** Browsers may have no room, or refuse the storage altogether. */
function tryStorage<Answer>(use: () => Answer, otherwise: Answer): Answer {
  try {
    return use();
  } catch (error) {
    console.warn('[Docs] Unsent texts are not kept:', error);
    return otherwise;
  }
}
