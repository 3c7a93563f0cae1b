/**
 * Passes a stream on and watches its silences. Before the first chunk a model may think as long as it likes;
 * after that, whenever nothing has come for `windowMs`, `probe` tells whether the network still works. If it
 * doesn't, `kill` is called and the stream fails like a dropped connection.
 */
export async function* withSilenceDiagnosis<Chunk>(
  stream: AsyncIterable<Chunk>,
  windowMs: number,
  probe: () => Promise<boolean>,
  kill: () => void,
): AsyncGenerator<Chunk, void, undefined> {
  const chunks = stream[Symbol.asyncIterator]();
  let open = true;
  try {
    let next = chunks.next();
    while (true) {
      const chunk = await next;
      if (chunk.done) {
        open = false;
        return;
      }
      yield chunk.value;
      next = watch(chunks.next(), windowMs, probe, kill);
    }
  } finally {
    // Not awaited: a stream that hangs would never answer.
    if (open) chunks.return?.().catch(() => {});
  }
}

function watch<Result>(
  next: Promise<Result>,
  windowMs: number,
  probe: () => Promise<boolean>,
  kill: () => void,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    let waiting = true;
    let timer = setTimeout(diagnose, windowMs);

    async function diagnose() {
      const reachable = await probe().catch(() => false);
      if (!waiting) return;
      if (reachable) {
        timer = setTimeout(diagnose, windowMs);
        return;
      }
      kill();
      reject(silenceError(windowMs));
    }

    next.then(resolve, reject).finally(() => {
      waiting = false;
      clearTimeout(timer);
    });
  });
}

function silenceError(windowMs: number): Error {
  const error = new Error(
    `stream silent over ${Math.round(windowMs / 1000)}s 且外网探测不可达（判定网络中断）`,
  );
  error.name = 'APIConnectionTimeoutError';
  return error;
}
