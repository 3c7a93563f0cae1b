import { defineStore } from 'pinia';
import { computed, ref, shallowReactive } from 'vue';
import type { Doc } from '../../server/shared/records/docs.ts';
import { plainTitle } from '../../server/shared/rules/text/docTitle.ts';
import { textVersion } from '../../server/shared/rules/text/textVersion.ts';
import { api, isMissing, isRefusedWith } from '../shared/api/index.ts';
import type { RequestOptions } from '../shared/api/request.ts';
import { whenComposed } from '../shared/composing.ts';
import { mergeTexts } from '../shared/editing/mergeTexts.ts';
import { translate as t } from '../shared/i18n.ts';
import { sseBus } from '../shared/live/liveEvents.ts';
import { useDocsStore } from '../shared/stores/docs.ts';
import { useToast } from '../shared/toast.ts';
import { baseOf, unsentTexts, type WrittenText } from './unsentTexts.ts';

const SAVE_DELAY_MS = 1500;
/** After a failure, such as that of a full disk. */
const RETRY_MS = 10_000;
/** Browsers let so much of a closing page's requests go on. */
const MAX_LAST_WORDS = 60_000;
/** Documents that one request asks for: thousands of requests would hold up everything else in the page. */
const FETCHED_AT_ONCE = 50;

interface DocText extends WrittenText {
  /** The last try to save it has failed. */
  hasFailed?: boolean;
}

/** Where a document is written. Reading the text out of it takes a while, so it's done when it's needed. */
export interface TextEditor {
  read(): string;
  /**
   * Takes over a text that others have changed; what is the same in it stays untouched. Answers whether it could: not
   * while the user composes a word in what has changed.
   */
  show(text: string): boolean;
}

/**
 * The texts of the documents that were opened or searched. What the user types is here from the moment it leaves the
 * editor until the backend has it; what others write meanwhile is merged into it.
 */
export const useDocTexts = defineStore('docTexts', () => {
  const docs = useDocsStore();
  const { toast } = useToast();
  const texts = shallowReactive(new Map<string, DocText>());
  const saving = ref(0);
  const savedAt = ref<{ id: string; time: Date } | null>(null);
  let open: { id: string; editor: TextEditor; isEdited: boolean } | null = null;
  let lastSave = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let retry: ReturnType<typeof setTimeout> | undefined;

  /** An answer about a document must not be older than what was done to it since: one thing at a time. */
  const turns = new Map<string, Promise<unknown>>();
  function inTurn<Answer>(id: string, work: () => Promise<Answer>): Promise<Answer> {
    const turn = (turns.get(id) ?? Promise.resolve()).then(work);
    const settled = turn.catch(() => {});
    turns.set(id, settled);
    void settled.then(() => turns.get(id) === settled && turns.delete(id));
    return turn;
  }

  const isUnsaved = (text?: DocText) => text !== undefined && text.content !== text.stored;
  const isStuck = (text?: DocText) => isUnsaved(text) && Boolean(text?.hasFailed);

  function change(id: string, members: Partial<DocText>): void {
    const text = texts.get(id);
    if (text) texts.set(id, { ...text, ...members });
  }

  const load = (id: string) => take(id, () => api.getDoc(id));

  const take = (id: string, read: () => Promise<Doc | undefined>) =>
    inTurn(id, async () => {
      if (texts.has(id)) return;
      const doc = await read();
      if (doc)
        texts.set(id, { title: doc.title, content: doc.content, stored: doc.content, save: ++lastSave });
    });

  /** Loads what a search needs; what can't be read is asked for again by the next one. */
  async function loadAll(ids: string[], signal: AbortSignal): Promise<void> {
    const missing = ids.filter(id => !texts.has(id) && !turns.has(id));
    while (missing.length > 0 && !signal.aborted) {
      const portion = missing.splice(0, FETCHED_AT_ONCE);
      const reading = api.getDocs(portion);
      const findIn = (id: string) => reading.then(({ docs }) => docs.find(doc => doc.id === id));
      await Promise.allSettled(portion.map(id => take(id, () => findIn(id))));
    }
  }

  /** Connects the editor that shows a document; the returned function is called before it goes. */
  function attach(id: string, editor: TextEditor): () => void {
    const own = { id, editor, isEdited: false };
    open = own;
    return () => {
      takeText();
      if (open === own) open = null;
      clearTimeout(timer);
      void save(id);
    };
  }

  function edited(): void {
    if (!open) return;
    open.isEdited = true;
    const { id } = open;
    clearTimeout(timer);
    timer = setTimeout(() => save(id), SAVE_DELAY_MS);
  }

  function takeText(): void {
    if (!open?.isEdited) return;
    change(open.id, { content: open.editor.read(), save: ++lastSave });
    open.isEdited = false;
  }

  /** Stores what the user has typed; when that fails they hear of it. */
  const save = (id: string, options?: RequestOptions): Promise<void> =>
    trySaving(id, options).catch(error =>
      toast.error(t('docs.toast.saveFailed', { message: (error as Error).message })),
    );

  /** What can't be stored is kept, and tried again until it is. */
  async function trySaving(id: string, options?: RequestOptions): Promise<void> {
    saving.value++;
    try {
      takeText();
      if (isUnsaved(texts.get(id))) await inTurn(id, () => store(id, options));
      if (!isUnsaved(texts.get(id))) unsentTexts.drop(id);
    } catch (error) {
      change(id, { hasFailed: true });
      if (isMissing(error)) forget(id);
      clearTimeout(retry);
      retry = setTimeout(saveStuck, RETRY_MS);
      throw error;
    } finally {
      saving.value--;
    }
  }

  /** Says nothing when it fails: the user has heard of it, and the document shows that it isn't saved. */
  function saveStuck(): void {
    for (const [id, text] of texts) {
      if (isStuck(text) && !turns.has(id)) void trySaving(id).catch(() => {});
    }
  }

  async function store(id: string, options?: RequestOptions): Promise<void> {
    for (let text = texts.get(id); text && isUnsaved(text); text = texts.get(id)) {
      if (text.sent) {
        await takeOver(id);
        continue;
      }
      const { content, save, stored } = text;
      change(id, { sent: { content, save } });
      try {
        const replaces = textVersion(stored);
        await docs.saveText(id, { content, replaces, window: unsentTexts.window, save }, options);
        change(id, { stored: content, sent: undefined, hasFailed: false });
        savedAt.value = { id, time: new Date() };
      } catch (error) {
        if (!isRefusedWith(error, 'DOC_CHANGED')) throw error;
      }
    }
  }

  /** Takes over what the backend has, together with what was typed here. The echo of an own save is known by its text. */
  async function takeOver(id: string): Promise<void> {
    const window = texts.get(id)?.sent && unsentTexts.window;
    const { title, content: theirs, lastSave: arrived } = await api.getDoc(id, window);
    takeText();
    const text = texts.get(id);
    if (!text) return;
    const base = baseOf(text, arrived);
    if (theirs === text.stored && theirs === base) return change(id, { sent: undefined });
    const merged = mergeTexts({ base, mine: text.content, theirs }, 'both');
    if (open?.id === id && !open.editor.show(merged.text)) {
      await whenComposed();
      return takeOver(id);
    }
    texts.set(id, { title, content: merged.text, save: ++lastSave, stored: theirs });
    if (merged.isContested) toast.warn(t('docs.toast.contested', { title: plainTitle(title) }), 0);
  }

  /** Others may have changed a document. */
  async function refresh(id: string): Promise<void> {
    if (open?.id !== id && !turns.has(id) && !isUnsaved(texts.get(id))) {
      texts.delete(id);
      return;
    }
    await inTurn(id, () => takeOver(id)).catch(error => console.warn('[Docs] Not refreshed:', error));
    if (open?.id !== id || !open.isEdited) await save(id);
  }

  function forget(id: string): void {
    if (open?.id === id) {
      open = null;
      clearTimeout(timer);
    }
    texts.delete(id);
    unsentTexts.drop(id);
  }

  sseBus.follow(
    {
      doc_updated: ({ id }) => {
        // What is on its way may be older than the event.
        if (texts.has(id) || turns.has(id)) void refresh(id);
      },
      doc_deleted: ({ id }) => forget(id),
    },
    {
      onReconnected() {
        for (const id of [...texts.keys()]) void refresh(id);
      },
    },
  );

  /** The page may be closed before the next timer. */
  function saveAtOnce(): void {
    takeText();
    let room = MAX_LAST_WORDS;
    for (const [id, text] of [...texts].filter(([, text]) => isUnsaved(text))) {
      const size = new Blob([text.content]).size;
      const keepalive = size < room;
      if (keepalive) room -= size;
      unsentTexts.keep(id, text);
      void save(id, { keepalive });
    }
  }
  document.addEventListener('visibilitychange', () => document.hidden && saveAtOnce());
  window.addEventListener('pagehide', saveAtOnce);

  return {
    texts,
    isSaving: computed(() => saving.value > 0),
    /** Whether a document couldn't be saved, and still isn't. */
    isStuck: (id: string) => isStuck(texts.get(id)),
    savedAt,
    load,
    loadAll,
    attach,
    edited,
    forget,
  };
});
