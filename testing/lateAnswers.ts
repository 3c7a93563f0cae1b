import type { BrowserContext } from 'playwright-core';

/** Lets the page hear answers and live events late, each by another time, as from a backend that has much to do. */
export async function hearLate(context: BrowserContext, lagMs = Number(process.env.LAG ?? 0)): Promise<void> {
  if (!lagMs) return;
  const content = `{
    const hear = window.fetch.bind(window);
    const wait = () => new Promise(resolve => setTimeout(resolve, Math.random() * ${lagMs}));
    const transform = async (event, stream) => {
      await wait();
      stream.enqueue(event);
    };
    window.fetch = async (...request) => {
      const answer = await hear(...request);
      const { status, headers, body } = answer;
      const { pathname } = new URL(answer.url, location.href);
      if (pathname === '/api/events')
        return new Response(body.pipeThrough(new TransformStream({ transform })), { status, headers });
      if (pathname.startsWith('/api/')) await wait();
      return answer;
    };
  }`;
  await context.addInitScript({ content });
}
