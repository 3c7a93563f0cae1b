import { createParser } from 'eventsource-parser';

export interface LiveEvent {
  event: string;
  data: any;
}

export interface LiveEvents {
  /** All events so far, oldest first. */
  all: LiveEvent[];
  /** The data of all events of a name so far. */
  of: (event: string) => any[];
  /** The data of the first event, past or to come, of that name for which `matches` holds. */
  next: (event: string, matches?: (data: any) => boolean, timeoutMs?: number) => Promise<any>;
  close: () => void;
}

/** Follows the live events of a backend; resolves once the stream is open, so that no event is missed. */
export async function openLiveEvents(url: string, apiKey?: string): Promise<LiveEvents> {
  const abort = new AbortController();
  const response = await fetch(`${url}/api/events`, {
    signal: abort.signal,
    headers: apiKey ? { Authorization: `Bearer ${apiKey}` } : {},
  });
  if (!response.ok || !response.body) throw new Error(`live events answered ${response.status}`);

  const all: LiveEvent[] = [];
  const waiting = new Set<() => void>();
  const parser = createParser({
    onEvent: ({ event, data }) => {
      all.push({ event: event ?? 'message', data: JSON.parse(data) });
      for (const check of [...waiting]) check();
    },
  });
  void follow(response.body, text => parser.feed(text)).catch(() => {});

  return {
    all,
    of: event => all.filter(item => item.event === event).map(item => item.data),
    next: (event, matches = () => true, timeoutMs = 30_000) =>
      new Promise((resolve, reject) => {
        const timer = setTimeout(() => {
          waiting.delete(check);
          const seen = [...new Set(all.map(item => item.event))].join(', ');
          reject(new Error(`no matching "${event}" event in ${timeoutMs} ms; seen: ${seen}`));
        }, timeoutMs);
        const check = () => {
          const found = all.find(item => item.event === event && matches(item.data));
          if (!found) return;
          clearTimeout(timer);
          waiting.delete(check);
          resolve(found.data);
        };
        waiting.add(check);
        check();
      }),
    close: () => abort.abort(),
  };
}

async function follow(body: ReadableStream<Uint8Array>, onText: (text: string) => void): Promise<void> {
  const decoder = new TextDecoder();
  for await (const bytes of body) onText(decoder.decode(bytes, { stream: true }));
}
