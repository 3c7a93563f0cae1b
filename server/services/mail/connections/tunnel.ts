import type { Socket } from 'node:net';

const silent = () => {};
const NO_LOG = { trace: silent, debug: silent, info: silent, warn: silent, error: silent, fatal: silent };

/** A connection to a server through a proxy, as the IMAP client makes them for itself. */
export async function connectThrough(
  proxyUrl: string,
  host: string,
  port: number,
  connectionTimeout: number,
): Promise<Socket> {
  const { detachEarlyErrorHandler, proxyConnection } = await import('imapflow/lib/proxy-connection.js');
  const socket = await proxyConnection(NO_LOG, proxyUrl, host, port, { connectionTimeout });
  if (!socket) throw new Error('The system names a proxy of an unknown kind');
  detachEarlyErrorHandler(socket);
  return socket;
}
