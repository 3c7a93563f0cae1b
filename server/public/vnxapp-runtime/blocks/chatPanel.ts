/*
 * Builds a chat from a list of bubbles, a text field and a send button. Typed text and text from
 * the returned sendMessage take the same path: it adds the user's bubble, asks vnx.chat, and fills
 * the bubble of the reply while chunks arrive. The closure of each block holds its own
 * conversation, which goes along as history, and isBusy, which lets only one question through at a
 * time.
 */
import { element } from '../element.ts';
import { miniMd } from '../miniMd.ts';
import type { Factory } from '../state.ts';
import { icons } from './icons.ts';

/** A conversation with an agent, which the page forgets when it is left. */
export const ChatPanel: Factory = (body, props, { vnx, t }) => {
  const conversation: { role: 'user' | 'assistant'; content: string }[] = [];
  let isBusy = false;

  const list = element('div', { className: 'vnx-chat-list' });
  list.setAttribute('aria-live', 'polite');
  const placeholder = String(props.placeholder || t('inputPlaceholder'));
  const input = element('textarea', {
    className: 'vnx-textarea',
    rows: 1,
    placeholder,
    ariaLabel: placeholder,
  });
  const button = element('button', {
    className: 'vnx-btn vnx-chat-send',
    type: 'button',
    title: t('send'),
    ariaLabel: t('send'),
    innerHTML: icons.send,
  });
  body.classList.add('vnx-chat');
  body.append(list, element('div', { className: 'vnx-chat-input' }, input, button));

  const scrollDown = () => {
    list.scrollTop = list.scrollHeight;
  };
  // The tolerance is 40 pixels: with a height of 1000, of which 300 are visible, the end is at
  // 700, and a position of 661 still counts as there while 660 doesn't.
  const isAtEnd = () => list.scrollHeight - list.scrollTop - list.clientHeight < 40;

  function addBubble(kind: 'user' | 'assistant', text: string): HTMLElement {
    const bubble = element('div', { className: `vnx-bubble ${kind}` }, text);
    list.append(bubble);
    scrollDown();
    return bubble;
  }

  function setBusy(busy: boolean): void {
    isBusy = busy;
    button.disabled = busy;
    input.disabled = busy;
    // Not while the user types elsewhere.
    if (!busy && document.activeElement === document.body) input.focus({ preventScroll: true });
  }

  async function sendMessage(text: string): Promise<void> {
    const content = text.trim();
    // Disabled controls don't hold back calls from outside, so isBusy has to be asked here as
    // well. Text that comes meanwhile is dropped, not queued.
    if (!content || isBusy) return;
    // Copied before the new question is added: that goes to vnx.chat as content and would
    // otherwise be in the history too.
    const history = [...conversation];
    addBubble('user', content);
    conversation.push({ role: 'user', content });
    const reply = addBubble('assistant', '');
    reply.append(element('span', { className: 'vnx-thinking', title: t('thinking') }, ...dots()));
    const show = (words: unknown) => {
      // Whoever reads further up stays there.
      const follows = isAtEnd();
      // Replaces all of the bubble, the thinking dots included, so each call needs the whole text
      // so far and not just its newest piece.
      reply.innerHTML = miniMd(words);
      if (follows) scrollDown();
    };
    reply.classList.add('md-body');
    setBusy(true);
    try {
      const answer = await vnx.chat(String(props.agent ?? ''), content, { history, onChunk: show });
      show(answer);
      conversation.push({ role: 'assistant', content: answer ?? '' });
    } catch (error) {
      reply.classList.replace('md-body', 'error');
      // Set as plain text, in place of whatever part of the answer had already arrived.
      reply.textContent = (error as Error).message || 'error';
      scrollDown();
    }
    setBusy(false);
  }

  function sendInput(): void {
    const text = input.value;
    input.value = '';
    void sendMessage(text);
  }
  button.addEventListener('click', sendInput);
  input.addEventListener('keydown', event => {
    // While Chinese is typed, Enter only takes over the characters.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    sendInput();
  });
  // Null and undefined become an empty text, which sendMessage then ignores.
  return { sendMessage: text => void sendMessage(String(text ?? '')) };
};

const dots = () => [0, 1, 2].map(() => element('i'));
