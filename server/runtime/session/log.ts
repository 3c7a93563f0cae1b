import type { WireMessage } from '../llm/types.ts';
import { toWireCall } from '../toolWire/index.ts';
import type { Container } from './container.ts';
import { countCarried, toMention, toPart } from './pictures.ts';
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
  const carried = countCarried(events);
  for (const event of events) {
    const pictures = carried.get(event) ?? 0;
    const known = projected.get(event);
    const message = known?.pictures === pictures ? known.message : toWireMessage(event, pictures);
    if (!message) continue;
    projected.set(event, { message, pictures });
    if (event.type === 'user/message' && event.beside && !words.has(message)) {
      words.set(message, toWireMessage({ ...event, beside: undefined }, pictures)!);
    }
    messages.push(message);
  }
  return messages;
}

/** A message without what the model reads beside its words; undefined when that is nothing. */
export const wordsAlone = (message: WireMessage): WireMessage | undefined => words.get(message);
const words = new WeakMap<WireMessage, WireMessage>();

/** An event never changes, and every step of a turn projects the whole log again. */
const projected = new WeakMap<SessionEvent, { message: WireMessage; pictures: number }>();

/** Of its pictures, the message carries the last ones. */
function toWireMessage(event: SessionEvent, pictures: number): WireMessage | undefined {
  switch (event.type) {
    case 'system/message':
      return { role: 'system', content: event.content };
    case 'user/message': {
      const { images = [] } = event;
      const named = images.slice(0, images.length - pictures).map(toMention);
      const said = [event.content, ...named].filter(Boolean).join(' ');
      const text = [event.beside, said].filter(Boolean).join('\n\n');
      if (pictures === 0) return { role: 'user', content: text };
      return {
        role: 'user',
        content: [{ type: 'text', text }, ...images.slice(-pictures).map(toPart)],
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
