interface PortMessage {
  type?: string;
  [member: string]: unknown;
}

export interface ParentPort {
  postMessage(message: object): void;
  /** Calls `listener` on every message until the returned function is called. */
  onMessage(listener: (message: PortMessage) => void): () => void;
}

interface ShellPort {
  postMessage(message: object): void;
  on(event: 'message', listener: (event: { data: PortMessage }) => void): void;
  off(event: 'message', listener: (event: { data: PortMessage }) => void): void;
}

/** The message port to the desktop shell, or null when the backend runs on its own. */
export const parentPort: ParentPort | null = shellPort();

function shellPort(): ParentPort | null {
  const port = (process as unknown as { parentPort?: ShellPort }).parentPort;
  if (!port) return null;
  return {
    postMessage: message => port.postMessage(message),
    onMessage(listener) {
      const take = (event: { data: PortMessage }) => listener(event.data);
      port.on('message', take);
      return () => port.off('message', take);
    },
  };
}
