import type { Ref } from 'vue';
import type { Quote } from '../../../server/shared/records/chat.ts';
import { translate as t } from '../../shared/i18n.ts';
import { loadTools } from '../later.ts';
import { useChatStore } from '../store/index.ts';
import type { SendOptions } from '../store/outgoing.ts';
import type { ChatSession } from '../store/records.ts';
import { withQuote } from './quoting.ts';
import type { SendMode } from './useSendMode.ts';

interface Composing {
  session: () => ChatSession;
  quote: Ref<Quote | null>;
  mode: Ref<SendMode>;
  focus: () => void;
}

/** Takes what was written to whom it is for, or does what it commands. What isn't taken comes back. */
export function useSend({ session: current, quote, mode, focus }: Composing) {
  const chat = useChatStore();

  /** Answers whether the message was taken. */
  async function say(session: ChatSession, text: string, options: SendOptions = {}): Promise<boolean> {
    const quoted = quote.value;
    quote.value = null;
    const preempt = session.type === 'p2p' ? mode.value === 'preempt' : undefined;
    const answer = quoted && withQuote(options.actualMessage ?? text, quoted);
    const isTaken = await chat.sendMessage(session, text, { ...options, ...answer, preempt });
    if (!isTaken && current() === session) quote.value ??= quoted;
    return isTaken;
  }

  async function command(session: ChatSession, input: string): Promise<boolean> {
    const found = (await loadTools()).findCommand(input);
    if (!found) return say(session, input);
    const done = await found.run({
      session,
      input,
      rest: input.slice(found.key.length + 1).trim(),
      ask: (actualMessage, userVisibleText = input) =>
        say(session, input, { actualMessage, userVisibleText }),
      write: text => {
        chat.setSessionInputText(session.id, text);
        focus();
      },
    });
    return done !== false;
  }

  return async function send(session: ChatSession, input: string): Promise<void> {
    const { id } = session;
    chat.setSessionInputText(id, '');
    try {
      if (await (input.startsWith('/') ? command(session, input) : say(session, input))) return;
    } catch (error) {
      const msg = (error as Error).message || t('chat.errors.unknown');
      session.refusal = t('chat.errors.sendFailed', { msg });
    }
    const writtenSince = chat.getSessionInputText(id);
    chat.setSessionInputText(id, [input, writtenSince].filter(Boolean).join('\n'));
  };
}
