/*
 * Plays a WebSocket gateway that devices must sign in to. Each connection is sent a nonce, and its
 * first frame has to be a connect request that passes the checks; later frames are answered by
 * their method, and a sent message also sets off chat events to all clients. Pending and approved
 * devices are kept outside the server object, so they outlast a restart, which replaces only the
 * server.
 */
import { createHash, createPublicKey, randomUUID, verify } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';

interface Refusal {
  code: string;
  message: string;
  details?: object;
}

export interface OpenClawGateway {
  port: number;
  /** The token that it wants to see; null while it accepts connections and says nothing. */
  token: string | null;
  /** Devices must be approved, as when they come from other computers. */
  isStrict: boolean;
  /** What devices have asked for since the start, with the parameters. */
  calls: { method: string; params: any }[];
  /**
   * Takes the requestId from the details of a NOT_PAIRED refusal.
   */
  approve: (requestId: string) => void;
  /** Sends a chat event to every device. */
  say: (payload: object) => void;
  /** Ends all connections, and listens again at the same port. */
  restart: () => Promise<void>;
  [Symbol.asyncDispose]: () => Promise<void>;
}

/** Answers as the gateway of OpenClaw 2026.9.6 does, with one agent that repeats what it hears. */
export async function startOpenClawGateway(): Promise<OpenClawGateway> {
  // Devices waiting for approval, by request id; the next map holds the granted scopes by device
  // id.
  const requests = new Map<string, { deviceId: string; scopes: string[] }>();
  const approved = new Map<string, string[]>();
  const calls: OpenClawGateway['calls'] = [];
  // Reassigned by a restart, so the functions below must read it afresh and not keep a copy.
  let server = await listen(0);

  async function listen(port: number) {
    const listening = new WebSocketServer({ host: '127.0.0.1', port });
    listening.on('connection', welcome);
    await once(listening, 'listening');
    return listening;
  }

  async function close() {
    // Closing a ws server leaves its open connections alone, so they are ended first.
    for (const client of server.clients) client.terminate();
    server.close();
    await once(server, 'close');
  }

  function welcome(socket: WebSocket) {
    const send = (frame: object) => socket.send(JSON.stringify(frame));
    const nonce = randomUUID();
    let isIn = false;
    socket.on('message', data => {
      const { id, method, params } = JSON.parse(String(data));
      // Recorded before any check, so refused attempts and the connect itself are listed too.
      calls.push({ method, params });
      const error = isIn ? null : judge(method, params, nonce);
      if (error) {
        send({ type: 'res', id, ok: false, error });
        // The refusal is sent before the close, so that the client can read the details. 1008 is
        // the WebSocket code for a policy violation.
        socket.close(1008, error.message);
        return;
      }
      // For the first frame isIn is still false here, which picks the hello; it may change only
      // after this line.
      send({ type: 'res', id, ok: true, payload: isIn ? answer(method, params) : admit(params) });
      isIn = true;
      // Comes after the response, so the client knows the runId before events carry it.
      if (method === 'sessions.send') repeat(params);
    });
    if (gateway.token !== null) send({ type: 'event', event: 'connect.challenge', payload: { nonce } });
  }

  // The first failing check decides the answer, and null lets the device in. A wrong token that
  // was correctly signed is therefore reported as a token mismatch, not as a bad signature.
  function judge(method: string, params: any, nonce: string): Refusal | null {
    const refuse = (message: string, details: object) => ({ code: 'INVALID_REQUEST', message, details });
    if (method !== 'connect') return refuse('invalid handshake', { code: 'NO_CONNECT' });
    if (params.maxProtocol < 4) return refuse('protocol mismatch', { code: 'PROTOCOL_MISMATCH' });
    if (!isSigned(params, nonce)) {
      return refuse('device signature invalid', { code: 'DEVICE_AUTH_SIGNATURE_INVALID' });
    }
    if (params.auth.token !== gateway.token) {
      return refuse('unauthorized: gateway token mismatch', { code: 'AUTH_TOKEN_MISMATCH' });
    }
    const { id: deviceId } = params.device;
    const granted = approved.get(deviceId) ?? [];
    // Every requested scope must be granted: a device approved for one scope that now asks for two
    // has to be approved again.
    if (!gateway.isStrict || params.scopes.every((scope: string) => granted.includes(scope))) return null;
    // A device that tries again keeps its request id, while the scopes are replaced by the latest
    // ones.
    const [requestId] = [...requests].find(([, request]) => request.deviceId === deviceId) ?? [randomUUID()];
    requests.set(requestId, { deviceId, scopes: params.scopes });
    const details = { code: 'PAIRING_REQUIRED', reason: 'not-paired', requestId };
    return { code: 'NOT_PAIRED', message: 'pairing required: device is not approved yet', details };
  }

  function admit({ device, scopes, role }: any) {
    const auth = approved.has(device.id) ? { deviceToken: `token-of-${device.id}` } : {};
    return { type: 'hello-ok', protocol: 4, auth: { ...auth, role, scopes } };
  }

  function repeat({ key, message, idempotencyKey: runId }: any) {
    const { content } = JSON.parse(message);
    // Each event carries the whole text so far, not an addition: for "hi" first "You said", then
    // "You said hi".
    for (const state of ['delta', 'final']) {
      const text = state === 'final' ? `You said ${content}` : 'You said';
      const said = { role: 'assistant', content: [{ type: 'text', text }], timestamp: Date.now() };
      gateway.say({ runId, sessionKey: key, agentId: 'main', state, message: said });
    }
  }

  const gateway: OpenClawGateway = {
    port: (server.address() as AddressInfo).port,
    token: 'secret',
    isStrict: false,
    calls,
    // Replaces scopes granted earlier. The id must be pending, or the destructuring throws.
    approve(requestId) {
      const { deviceId, scopes } = requests.get(requestId)!;
      approved.set(deviceId, scopes);
      requests.delete(requestId);
    },
    say(payload) {
      const frame = JSON.stringify({ type: 'event', event: 'chat', payload });
      for (const client of server.clients) client.send(frame);
    },
    async restart() {
      // The old server must have let go of the port before the new one can take it.
      await close();
      server = await listen(gateway.port);
    },
    [Symbol.asyncDispose]: close,
  };
  return gateway;
}

function answer(method: string, { idempotencyKey: runId }: any): object {
  if (method === 'agents.list') return { defaultId: 'main', agents: [{ id: 'main' }] };
  return method === 'sessions.send' ? { runId, status: 'started' } : {};
}

/** Whether the device has the key after which it is named, and means this very connection. */
function isSigned({ device, client, role, scopes, auth }: any, nonce: string): boolean {
  const key = createPublicKey(device.publicKey);
  const raw = Buffer.from(key.export({ format: 'jwk' }).x!, 'base64url');
  // The order and the separators are part of what is signed, so a change here refuses every client
  // that signs the old form.
  const claims = [client.id, client.mode, role, scopes.join(','), device.signedAt, auth.token ?? '', nonce];
  const text = ['v3', device.id, ...claims, client.platform, ''].join('|');
  return (
    createHash('sha256').update(raw).digest('hex') === device.id &&
    verify(null, Buffer.from(text), key, Buffer.from(device.signature, 'base64url'))
  );
}
