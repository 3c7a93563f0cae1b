import type { Attachment, Quote } from '../../../server/shared/records/chat.ts';
import { translate as t } from '../../shared/i18n.ts';
import { loadTools } from '../later.ts';
import { useChatStore } from '../store/index.ts';
import type { SendOptions } from '../store/outgoing.ts';
import type { ChatSession } from '../store/records.ts';
import { tellSent } from '../store/sentDrafts.ts';
import { withQuote } from './quoting.ts';

/** What the user wants to send, as it stood in the composer at Enter. */
export interface Message {
  session: ChatSession;
  text: string;
  /** What the next one begins with, as it was added since. */
  next: string;
  quote: Quote | null;
  files: Attachment[];
  /** Whether it interrupts what the agent is doing; crews don't ask. */
  preempt: boolean | undefined;
}

/** Takes what was written to whom it is for, or does what it commands. What isn't taken comes back. */
export function useSend(focus: (session: ChatSession) => void) {
  const chat = useChatStore();

  /** Answers whether the message was taken. */
  async function say(message: Message, options: SendOptions = {}): Promise<boolean> {
    const { session, text, quote, files, preempt } = message;
    const answer = quote && withQuote(options.actualMessage ?? text, quote);
    const isTaken = await chat.sendMessage(session, text, { ...options, ...answer, files, preempt });
    if (isTaken) message.quote = null;
    return isTaken;
  }

  async function command(message: Message): Promise<boolean> {
    const { session, text: input } = message;
    const found = (await loadTools()).findCommand(input);
    if (!found) return say(message);
    const done = await found.run({
      session,
      input,
      rest: input.slice(found.key.length + 1).trim(),
      ask: (actualMessage, userVisibleText = input) => say(message, { actualMessage, userVisibleText }),
      write: text => {
        chat.setSessionInputText(session.id, text);
        focus(session);
      },
    });
    return done !== false;
  }

  return async function send(message: Message): Promise<void> {
    const { session, text, next, files } = message;
    const draft = chat.takeDraft(session.id, next);
    try {
      if (await (text.startsWith('/') ? command(message) : say(message))) {
        tellSent(session, draft, files);
        return;
      }
    } catch (error) {
      const msg = (error as Error).message || t('chat.errors.unknown');
      session.refusal = t('chat.errors.sendFailed', { msg });
    } finally {
      session.quote ??= message.quote;
    }
    chat.returnDraft(session.id, draft, text);
  };
}
