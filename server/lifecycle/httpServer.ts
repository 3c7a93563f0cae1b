import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Express } from 'express';
import { IS_DEV, LAST_PORT, PORT } from '../config.ts';
import { closeAllConnections } from '../events/sse.ts';
import { atMost } from '../shared/atMost.ts';
import { setBackendPort } from '../shared/loopback.ts';
import type { Stop } from './parts.ts';
import { readPortFile, writePidFile, writePortFile } from './processFiles.ts';
import { logStartup, systemState } from './systemState.ts';

/** Open streams and slow requests may hold up the end for this long. */
const CLOSE_TIMEOUT_MS = 2000;

/** Given up too soon, a connection breaks just as its other end sends the next request. */
const KEEP_ALIVE_MS = 60_000;

/** Binds the loopback interface and tells the desktop shell the port. */
export async function listen(app: Express): Promise<Stop> {
  // At the address of the last time, pages that are still open find the backend again.
  const server = await (PORT === 0
    ? bind(app, LAST_PORT || readPortFile()).catch(() => bind(app, 0))
    : bind(app, PORT));
  server.keepAliveTimeout = KEEP_ALIVE_MS;
  server.on('error', error => console.error('[Server] HTTP server error:', error));
  const { port } = server.address() as AddressInfo;
  setBackendPort(port);
  writePortFile(port);
  systemState.backend.status = 'up';
  writePidFile();
  logStartup('info', `HTTP 服务启动于端口 ${port}`);
  console.log(`Morlith server running on port ${port}`);
  if (IS_DEV) console.log(`API: http://127.0.0.1:${port}/api\nHealth: http://127.0.0.1:${port}/health`);
  return () => close(server);
}

function bind(app: Express, port: number): Promise<Server> {
  return new Promise((resolve, reject) => {
    const bound = app.listen(port, '127.0.0.1', error => (error ? reject(error) : resolve(bound)));
  });
}

async function close(server: Server): Promise<void> {
  await atMost(CLOSE_TIMEOUT_MS, new Promise(resolve => server.close(resolve)));
  console.log('[Shutdown] HTTP server closed');
  closeAllConnections();
  console.log('[Shutdown] SSE connections closed');
}
