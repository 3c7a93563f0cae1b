/** Ends an exchange over its signal when nothing has been heard for a while, however long the whole takes. */
export function endOnSilence(limitMs: number, message: string) {
  const ending = new AbortController();
  const timer = setTimeout(() => ending.abort(new Error(message)), limitMs);
  return {
    signal: ending.signal,
    /** Hands the pieces of a body on, and hears each of them. */
    async *hear(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
      for await (const piece of body) {
        timer.refresh();
        yield piece;
      }
    },
    [Symbol.dispose]: () => clearTimeout(timer),
  };
}
