import { until } from '@vueuse/core';
import { computed, onBeforeUnmount, onDeactivated, type Ref, ref, shallowReactive } from 'vue';
import type { Quote } from '../../../server/shared/records/chat.ts';
import { translate as t } from '../../shared/i18n.ts';
import { useChatStore } from '../store/index.ts';
import { type ChatSession, type FinishedMessage, takeBack } from '../store/records.ts';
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
  const owner = () => (current().quote ? current() : (current().finished.at(-1) ?? current()));
  const shownQuote = computed(() => quote.value ?? owner().quote);

  function dropQuote(): void {
    if (quote.value) quote.value = null;
    else owner().quote = null;
  }

  async function send(): Promise<void> {
    const session = current();
    const { files, uploads, finished } = session;
    const entered = chat.getSessionInputText(session.id);
    if (!entered.trim() && files.length === 0 && uploads.length === 0) return;
    // What was added for another quote is a message of its own. Anything else finishes the last one anew.
    const isNext = (quote.value ?? session.quote) && entered.slice(textOf(finished).length).trim();
    const before = isNext ? finished : finished.slice(0, -1);
    const message = shallowReactive<FinishedMessage>({
      text: entered.slice(textOf(before).length),
      quote: shownQuote.value,
      files,
      uploads,
      preempt: session.type === 'p2p' ? mode.value === 'preempt' : undefined,
    });
    session.finished = [...before, message];
    session.quote = null;
    quote.value = null;
    if (before.length === 0) await leave(session, message);
  }

  async function leave(session: ChatSession, message: FinishedMessage): Promise<void> {
    const { files, uploads, preempt } = message;
    const arrived = uploads.length === 0 ? [] : await chat.finishUploads(session, uploads);
    // A word that an input method composes is no part of the text yet, which then can't be taken out of the box.
    if (isComposing.value && session === current()) await until(isComposing).toBe(false);
    // The text was changed, or finished anew.
    if (session.finished[0] !== message) return;
    const written = chat.getSessionInputText(session.id);
    if (!arrived || !written.startsWith(message.text)) {
      takeBack(session);
      // The others that didn't arrive have been told of, and are gone.
      if (!arrived && uploads.some(file => session.uploads.includes(file)))
        session.refusal = t('chat.errors.sendFailed', { msg: t('failure.unreachable') });
      return;
    }

    const [, ...others] = session.finished;
    session.finished = others;
    const [following] = others;
    if (following) following.text = following.text.trimStart();
    const text = message.text.trim();
    const own = new Set([...files, ...arrived].map(({ path }) => path));
    const ownFiles = session.files.filter(({ path }) => own.has(path));
    const next = written.slice(message.text.length).trimStart();
    if (text || ownFiles.length > 0)
      await take({ session, text, next, quote: message.quote, files: ownFiles, preempt });
    else session.quote ??= message.quote;
    if (following && session.finished[0] === following) await leave(session, following);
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
      const written = chat.getSessionInputText(session.id);
      const { finished } = session;
      session.refusal = '';
      const changed = finished.findIndex((_, at) => {
        const text = textOf(finished.slice(0, at + 1));
        return editedFrom < text.length || !written.startsWith(text);
      });
      if (changed >= 0) takeBack(session, changed);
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

const textOf = (messages: FinishedMessage[]) => messages.map(({ text }) => text).join('');
