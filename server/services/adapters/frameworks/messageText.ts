import type { AdapterMessage } from './types.ts';

/** What an agent is told. The step of a job brings an object, whose full prompt says everything. */
export function messageText(message: AdapterMessage | string): string {
  if (typeof message === 'string') return message;
  const content = message.content || message.text || '';
  return typeof content === 'string' ? content : content.fullPrompt || JSON.stringify(content);
}
