import { EventEmitter } from 'node:events';
import type { PairingReport } from '../types.ts';
import { PendingCalls } from './calls.ts';
import type { DeviceCredentials } from './credentials.ts';
import { errorText, type Frame, type Payload, readRefusal } from './frames.ts';
import { GatewaySocket } from './gatewaySocket.ts';
import { connectParams, pairingParams, pairingReport } from './handshake.ts';

const HANDSHAKE_MS = 15_000;
const CALL_MS = 120_000;
const LONGEST_RECONNECT_DELAY_MS = 30_000;
const AFTER_APPROVAL_MS = 1000;

export interface ConnectionOptions {
  url: string;
  /** The adapter's. */
  name: string;
  gatewayToken: string;
  /** What the gateway grants is noted here, */
  credentials: DeviceCredentials;
  /** and kept by this. */
  saveCredentials: (credentials: DeviceCredentials) => void;
  maxReconnectAttempts?: number;
  reconnectDelay?: number;
}

export interface ConnectionEvents {
  connected: [];
  disconnected: [];
  gateway_event: [Frame];
  pairing_required: [PairingReport];
  pairing_complete: [PairingReport];
}

/** The one connection of an adapter to its gateway. Once it was asked to connect, it comes back by itself. */
export class ConnectionManager extends EventEmitter<ConnectionEvents> {
  /** The gateway has let this device in. */
  ready = false;
  readonly #options: Required<ConnectionOptions>;
  readonly #calls = new PendingCalls();
  #socket: GatewaySocket | null = null;
  /** Whoever waits to be let in. */
  #connecting: PromiseWithResolvers<void> | null = null;
  #handshakeTimer?: NodeJS.Timeout;
  #reconnectTimer?: NodeJS.Timeout;
  #reconnectAttempts = 0;
  #requestCount = 0;
  #nonce?: string;
  /** The request by which the gateway was asked to approve this device. */
  #pairingId?: string;

  constructor(options: ConnectionOptions) {
    super();
    this.#options = { maxReconnectAttempts: 10_000, reconnectDelay: 5000, ...options };
  }

  /** Fails with "PAIRING_REQUIRED" while the gateway's operator has to approve this device. */
  async connect(): Promise<void> {
    this.#leave(new Error('Connecting anew'));
    this.#socket = new GatewaySocket(this.#options.url, {
      receive: frame => this.#receive(frame),
      lose: reason => this.#lose(reason),
    });
    this.#connecting = Promise.withResolvers();
    const { promise } = this.#connecting;
    this.#limitHandshake('Connection timeout - no connect.challenge received');
    return promise;
  }

  async disconnect(): Promise<void> {
    this.#reconnectAttempts = 0;
    this.#leave(new Error('Disconnected'));
  }

  async rpcCall<Result>(method: string, params: object = {}, timeoutMs = CALL_MS): Promise<Result> {
    if (!this.ready) throw new Error('WebSocket not ready');
    this.#log(`RPC: ${method}`);
    return this.#calls.wait(this.#request(method, params), method, timeoutMs) as Promise<Result>;
  }

  #leave(reason: Error): void {
    this.ready = false;
    clearTimeout(this.#handshakeTimer);
    clearTimeout(this.#reconnectTimer);
    this.#socket?.close();
    this.#socket = null;
    this.#connecting?.reject(reason);
    this.#connecting = null;
    this.#calls.failAll(reason);
  }

  /** The connection has ended, and nobody asked for that. */
  #lose(reason: string): void {
    const wasReady = this.ready;
    this.#leave(new Error(reason));
    this.#log(reason);
    if (wasReady) this.emit('disconnected');
    const { maxReconnectAttempts, reconnectDelay } = this.#options;
    if (this.#reconnectAttempts >= maxReconnectAttempts) return;
    this.#reconnectAttempts++;
    this.#connectIn(Math.min(reconnectDelay * this.#reconnectAttempts, LONGEST_RECONNECT_DELAY_MS));
  }

  #connectIn(delayMs: number): void {
    clearTimeout(this.#reconnectTimer);
    // Why that fails is told where it does.
    this.#reconnectTimer = setTimeout(() => this.connect().catch(() => {}), delayMs).unref();
  }

  /** A gateway that accepts connections and then says nothing would otherwise be waited for for ever. */
  #limitHandshake(complaint: string): void {
    clearTimeout(this.#handshakeTimer);
    this.#handshakeTimer = setTimeout(() => this.#lose(complaint), HANDSHAKE_MS).unref();
  }

  #request(method: string, params: object): string {
    const id = `req_${++this.#requestCount}_${Date.now()}`;
    this.#socket?.send({ type: 'req', id, method, params });
    return id;
  }

  #receive(frame: Frame): void {
    const { type, method, id } = frame;
    if (type === 'event') this.#hear(frame);
    else if (method === 'device.pair' || (id && id === this.#pairingId)) this.#endPairing(frame);
    else if (this.ready) this.#calls.settle(frame);
    else this.#endHandshake(frame);
  }

  #hear(frame: Frame): void {
    const { event, payload } = frame;
    switch (event) {
      case 'connect.challenge':
        this.#nonce = payload?.nonce || payload?.challenge;
        this.#introduce();
        break;
      case 'pairing.approved':
      case 'device.paired':
        this.#takeApproval(payload);
        break;
      case 'pairing.pending':
      case 'device.pairing':
        this.#log('Pairing pending approval...');
        break;
      default:
        this.emit('gateway_event', frame);
    }
  }

  #introduce(): void {
    const { credentials, gatewayToken } = this.#options;
    this.#limitHandshake('Connection timeout - no answer to connect');
    this.#request('connect', connectParams(credentials, gatewayToken, this.#nonce));
  }

  #endHandshake(frame: Frame): void {
    clearTimeout(this.#handshakeTimer);
    if (frame.ok) {
      this.#enter(frame.payload);
      return;
    }
    const { needsApproval, requestId, text } = readRefusal(frame);
    if (needsApproval) this.#requestApproval(requestId);
    else this.#lose(text);
  }

  #enter(payload?: Payload): void {
    const { credentials, saveCredentials } = this.#options;
    const { deviceToken, scopes } = payload?.auth ?? {};
    // A known token may come with fewer rights than it was issued with.
    if (deviceToken && deviceToken !== credentials.deviceToken) {
      saveCredentials(Object.assign(credentials, { deviceToken, scopes }));
    }
    this.ready = true;
    this.#reconnectAttempts = 0;
    this.#pairingId = undefined;
    this.#log(`Connected (protocol ${payload?.protocol})`);
    this.emit('connected');
    this.#connecting?.resolve();
  }

  #requestApproval(requestId?: string): void {
    this.#pairingId ??= this.#request('device.pair', this.#pairingParams());
    this.#reportPairing(requestId);
    this.#connecting?.reject(new Error('PAIRING_REQUIRED'));
  }

  #endPairing({ ok, payload, error }: Frame): void {
    if (!ok) this.#log(`Pairing failed: ${errorText(payload?.error ?? error)}`);
    else if (payload?.status === 'approved' || payload?.status === 'paired') this.#takeApproval(payload);
    else this.#reportPairing(payload?.requestId || payload?.id || this.#options.credentials.deviceId);
  }

  #takeApproval(payload: Payload = {}): void {
    const { credentials, saveCredentials } = this.#options;
    const deviceToken = payload.token || payload.deviceToken;
    if (!deviceToken) return;
    const { deviceId = credentials.deviceId, scopes } = payload;
    saveCredentials(Object.assign(credentials, { deviceToken, deviceId, scopes }));
    this.#log('Pairing approved!');
    this.emit('pairing_complete', { deviceId });
    this.#connectIn(AFTER_APPROVAL_MS);
  }

  #reportPairing(requestId?: string): void {
    this.#log('This device has to be approved at the gateway');
    this.emit('pairing_required', pairingReport(this.#pairingParams(), requestId));
  }

  #pairingParams() {
    const { credentials, name, gatewayToken } = this.#options;
    return pairingParams(credentials, { name, gatewayToken, nonce: this.#nonce });
  }

  #log(text: string): void {
    console.log(`[OpenClaw:${this.#options.name}] ${text}`);
  }
}
