/*
 * Runs apiCall against a small local server with one route for each kind of answer, from success
 * to none at all.
 */
import express from 'express';
import { expect, test } from 'vitest';
import { setBackendPort } from '../../shared/loopback.ts';
import { apiCall } from './apiCall.ts';

test('a refusal of the API fails with its reason', async () => {
  const app = express().use(express.json());
  app.post('/ok', (req, res) => void res.json({ got: req.body }));
  app.get('/text', (_, res) => void res.status(404).json({ error: 'Job not found' }));
  app.get('/record', (_, res) => void res.status(409).json({ error: { error: { message: 'Busy' } } }));
  app.get('/page', (_, res) => void res.status(500).send('<html>'));
  app.get('/slow', () => {});
  // Port 0 lets the system choose a free one, known only once the server listens.
  const server = app.listen(0, '127.0.0.1');
  await new Promise(resolve => server.once('listening', resolve));
  setBackendPort((server.address() as { port: number }).port);

  expect(await apiCall('POST', '/ok', { a: 1 })).toEqual({ got: { a: 1 } });
  await expect(apiCall('GET', '/text')).rejects.toThrow(/^Job not found$/);
  await expect(apiCall('GET', '/record')).rejects.toThrow(/^Busy$/);
  // A page is no JSON, so no reason is found and the status stands in.
  await expect(apiCall('GET', '/page')).rejects.toThrow(/^HTTP 500$/);
  await expect(apiCall('GET', '/slow', undefined, 50)).rejects.toThrow('timeout');
  // Connections left open would keep the server from closing.
  server.closeAllConnections();
  server.close();
});
