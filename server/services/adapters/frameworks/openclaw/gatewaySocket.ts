import { isRecord } from '../../../../shared/isRecord.ts';
import type { Frame } from './frames.ts';

interface Listener {
  receive: (frame: Frame) => void;
  /** It has ended, and not because it was closed from here. */
  lose: (reason: string) => void;
}

/** A socket to a gateway. Whatever it still does after it was closed from here, nobody hears. */
export class GatewaySocket {
  readonly #socket: WebSocket;
  #listener: Listener | null;

  constructor(url: string, listener: Listener) {
    this.#socket = new WebSocket(url);
    this.#listener = listener;
    const { host } = new URL(this.#socket.url);
    let fault = `The gateway at ${host} can't be reached`;
    this.#socket.addEventListener('open', () => {
      fault = `The gateway at ${host} has closed the connection`;
    });
    this.#socket.addEventListener('message', ({ data }) => {
      const frame = parseFrame(data);
      if (frame) this.#listener?.receive(frame);
    });
    // An error says nothing but that this follows.
    this.#socket.addEventListener('close', () => this.#listener?.lose(fault));
  }

  send(frame: Frame): void {
    this.#socket.send(JSON.stringify(frame));
  }

  close(): void {
    this.#listener = null;
    this.#socket.close();
  }
}

function parseFrame(data: unknown): Frame | null {
  try {
    const frame: unknown = JSON.parse(String(data));
    if (isRecord(frame)) return frame as unknown as Frame;
  } catch {
    // Told below.
  }
  console.warn('[OpenClaw] The gateway has sent what is no frame');
  return null;
}
