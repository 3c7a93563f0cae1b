// Sends as many events as it is asked to, through the live-event hub or by bare writes.
import type { ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setImmediate as breathe } from 'node:timers/promises';
import express from 'express';
import { broadcast, setupSSE } from '../../server/events/sse.ts';
import type { StreamedProgress } from '../../server/shared/records/chat.ts';

const EVENTS_IN_A_ROW = 50;
const data: StreamedProgress = {
  type: 'delta',
  agentId: 'agent-001',
  taskId: 'nr-1767225600000-abc123',
  crewId: null,
  timestamp: '2027-01-01T00:00:00.000Z',
  data: { text: 'word '.repeat(30), agentName: null },
};
/**
 * Serialised once, so the bare way pays for nothing but the writes, while the hub gets the object
 * anew for each event.
 */
const frame = `event: agent_progress\ndata: ${JSON.stringify(data)}\n\n`;

const bareClients = new Set<ServerResponse>();
const app = express();
setupSSE(app);
app.get('/bare', (_req, res) => {
  res.writeHead(200, { 'Content-Type': 'text/event-stream' });
  res.flushHeaders();
  bareClients.add(res);
  // Keeps `/send` from writing to connections that are closed.
  res.on('close', () => bareClients.delete(res));
});
app.get('/send/:way/:count', async (req, res) => {
  for (let sent = 0; sent < Number(req.params.count); sent++) {
    if (req.params.way === 'hub') broadcast('agent_progress', data);
    else for (const client of bareClients) client.write(frame);
    // Gives the event loop a turn after the first event and then after every 50, so that sockets
    // can send and other requests get their chance. The response ends after the last event, which
    // tells the caller that all were written.
    if (sent % EVENTS_IN_A_ROW === 0) await breathe();
  }
  res.end();
});
/**
 * Port 0 lets the system choose a free port; the printed number is how the starting process learns
 * it.
 */
const server = app.listen(0, '127.0.0.1', () => console.log((server.address() as AddressInfo).port));
