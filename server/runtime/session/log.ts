import type { WireMessage } from '../llm/types.ts';
import { toWireCall } from '../toolWire/index.ts';
import type { Container } from './container.ts';
import type { NewSessionEvent, Persister, SessionEvent, SessionService } from './types.ts';

export interface SessionOptions {
  /** The time stamp of new events, ISO 8601. */
  clock?: () => string;
  persister?: Persister;
}

/** The logs of a runtime context's sessions. Whatever a model sees is rebuilt from them. */
export function createSessions(
  context: Pick<Container, 'raise'>,
  { clock = () => new Date().toISOString(), persister }: SessionOptions = {},
): SessionService {
  const store = new Map<string, SessionEvent[]>();

  return {
    setPersister: next => {
      persister = next;
    },
    append: (sessionId, event) => {
      const log = store.get(sessionId) ?? [];
      const stored = complete(event, log.length + 1, clock);
      Object.assign(stored, persister?.(sessionId, stored));
      store.set(sessionId, log);
      log.push(stored);
      context.raise('session/event', { sessionId, event: stored });
      return stored;
    },
    events: sessionId => [...(store.get(sessionId) ?? [])],
    reset: sessionId => void store.delete(sessionId),
    deriveMessages: sessionId => projectSessionEvents(store.get(sessionId) ?? []),
  };
}

function complete(event: NewSessionEvent, seq: number, clock: () => string): SessionEvent {
  return { ...event, seq: event.seq ?? seq, timestamp: event.timestamp ?? clock() };
}

/** The events as messages of the chat-completions protocol; events of unknown types are left out. */
export function projectSessionEvents(events: SessionEvent[]): WireMessage[] {
  const messages: WireMessage[] = [];
  for (const event of events) {
    const message = projected.get(event) ?? toWireMessage(event);
    if (!message) continue;
    projected.set(event, message);
    if (event.type === 'user/message' && event.beside && !words.has(message)) {
      words.set(message, toWireMessage({ ...event, beside: undefined })!);
    }
    messages.push(message);
  }
  return messages;
}

/** A message without what the model reads beside its words; undefined when that is nothing. */
export const wordsAlone = (message: WireMessage): WireMessage | undefined => words.get(message);
const words = new WeakMap<WireMessage, WireMessage>();

/** An event never changes, and every step of a turn projects the whole log again. */
const projected = new WeakMap<SessionEvent, WireMessage>();

function toWireMessage(event: SessionEvent): WireMessage | undefined {
  switch (event.type) {
    case 'system/message':
      return { role: 'system', content: event.content };
    case 'user/message': {
      const text = [event.beside, event.content].filter(Boolean).join('\n\n');
      if (!event.images?.length) return { role: 'user', content: text };
      return {
        role: 'user',
        content: [
          { type: 'text', text },
          ...event.images.map(url => ({ type: 'image_url' as const, image_url: { url } })),
        ],
      };
    }
    case 'assistant/message':
      return {
        role: 'assistant',
        content: event.content ?? null,
        ...(event.reasoning && { reasoning_content: event.reasoning }),
        ...(event.toolCalls?.length && { tool_calls: event.toolCalls.map(toWireCall) }),
      };
    case 'tool/result':
      return { role: 'tool', tool_call_id: event.toolCallId, content: event.content };
  }
}
