import { until } from '@vueuse/core';
import { computed, onBeforeUnmount, onDeactivated, type Ref, ref } from 'vue';
import type { Quote } from '../../../server/shared/records/chat.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useChatStore } from '../store/index.ts';
import type { ChatSession } from '../store/records.ts';
import { useSend } from './useSend.ts';
import type { SendMode } from './useSendMode.ts';

interface Composing {
  session: () => ChatSession;
  /** Quoted for whichever conversation the user writes in next. */
  quote: Ref<Quote | null>;
  mode: Ref<SendMode>;
  focus: () => void;
}

/**
 * What stands in the composer at Enter is the message, which waits for its files. Until it leaves, the user may write,
 * quote and choose the next one, here and elsewhere, or change their mind.
 */
export function useMessage({ session: current, quote, mode, focus }: Composing) {
  const chat = useChatStore();
  const take = useSend(session => session === current() && focus());

  /** What was quoted for a message that hasn't left goes nowhere else. */
  const shownQuote = computed(() => quote.value ?? current().quote);

  function dropQuote(): void {
    if (quote.value) quote.value = null;
    else current().quote = null;
  }

  const send = () => finish(chat.getSessionInputText(current().id));

  async function finish(entered: string): Promise<void> {
    const session = current();
    const { files, uploads, finished: waiting } = session;
    if (!entered.trim() && files.length === 0 && uploads.length === 0) return;
    // What was added for another quote is a message of its own.
    if (waiting && quote.value && entered.slice(waiting.text.length).trim()) {
      waiting.following = entered.slice(waiting.text.length).trimStart();
      return;
    }
    const preempt = session.type === 'p2p' ? mode.value === 'preempt' : undefined;
    const finished: NonNullable<ChatSession['finished']> = { text: entered };
    session.finished = finished;
    session.quote = shownQuote.value;
    quote.value = null;
    const arrived = uploads.length === 0 ? [] : await chat.finishUploads(session, uploads);
    // A word that an input method composes is no part of the text yet, which then can't be taken out of the box.
    if (isComposing.value && session === current()) await until(isComposing).toBe(false);
    // The text was changed, or finished anew.
    if (session.finished !== finished) return;
    session.finished = null;
    if (!arrived) {
      // The others that didn't arrive have been told of, and are gone.
      if (uploads.some(file => session.uploads.includes(file)))
        session.refusal = t('chat.errors.sendFailed', { msg: t('failure.unreachable') });
      return;
    }

    const written = chat.getSessionInputText(session.id);
    if (!written.startsWith(finished.text)) return;
    const text = finished.text.trim();
    const own = new Set([...files, ...arrived].map(({ path }) => path));
    const ownFiles = session.files.filter(({ path }) => own.has(path));
    if (!text && ownFiles.length === 0) return;
    const next = written.slice(finished.text.length).trimStart();
    const quoted = session.quote;
    session.quote = null;
    await take({ session, text, next, quote: quoted, files: ownFiles, preempt });
    const { following } = finished;
    const isLeft = following && chat.getSessionInputText(session.id).startsWith(following);
    if (isLeft && session === current()) await finish(following);
  }

  let editedFrom = 0;
  const isComposing = ref(false);
  const editing = {
    begin: ({ target }: Event) => {
      editedFrom = (target as HTMLTextAreaElement).selectionStart;
    },
    /** Whoever changes a finished message, instead of adding to it, has thought better of it. */
    end: () => {
      const session = current();
      session.refusal = '';
      const finished = session.finished?.text ?? '';
      const isAddition = editedFrom >= finished.length;
      if (!isAddition || !chat.getSessionInputText(session.id).startsWith(finished)) session.finished = null;
    },
    beginWord: () => {
      isComposing.value = true;
    },
    endWord: () => {
      isComposing.value = false;
    },
  };
  onDeactivated(editing.endWord);
  onBeforeUnmount(editing.endWord);

  return { shownQuote, dropQuote, send, editing };
}
