import type { PushedMessage } from '../../adapter/index.ts';
import { broadcast } from '../../events/sse.ts';
import { addMessage } from '../../models/messageLog.ts';

/** Shows a message of an outside agent framework, and keeps it in the chat history once it is finished. */
export function relayPushedMessage(message: PushedMessage): void {
  broadcast('agent_message', message);
  const agent = message.from ?? message.agent;
  const content = message.content ?? message.text ?? message.output ?? '';
  const isFinal = message.state === undefined || message.state === 'final';
  if (!agent || content === '' || !isFinal) return;
  try {
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    addMessage({ type: message.type || 'chat', from: agent, to: 'dashboard', content: text });
  } catch (error) {
    console.warn('[Adapter] A pushed message could not be stored:', (error as Error).message);
  }
}
