// A model in a process of its own that writes into each token when it was sent.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/** Milliseconds of the machine's steady clock, which all processes share. */
export const now = () => Number(process.hrtime.bigint()) / 1e6;

if (import.meta.main) {
  const server = createServer(async (req, res) => {
    const chunks = await Array.fromAsync(req);
    const received = now();
    const { tokens, pause } = JSON.parse(Buffer.concat(chunks).toString()).messages[0];
    res.writeHead(200, { 'Content-Type': 'text/event-stream' });
    for (let i = 0; i < tokens; i++) {
      if (i > 0) await sleep(pause);
      const delta = { content: `${received} ${now()}` };
      res.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta }] })}\n\n`);
    }
    res.end('data: [DONE]\n\n');
  });
  server.listen(0, '127.0.0.1', () => {
    console.log(`http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`);
  });
}
