/** The result of the work, or a failure: with `message` when it takes too long, or when the signal aborts. */
export async function within<Result>(
  work: Promise<Result>,
  ms: number,
  message: string,
  signal?: AbortSignal,
): Promise<Result> {
  const end = Promise.withResolvers<never>();
  const timer = setTimeout(() => end.reject(new Error(message)), ms);
  const abort = () => end.reject(signal?.reason);
  signal?.addEventListener('abort', abort, { once: true });
  if (signal?.aborted) abort();
  try {
    return await Promise.race([work, end.promise]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}
