import { IS_DESKTOP } from '../config.ts';

interface PortMessage {
  type?: string;
  [member: string]: unknown;
}

export interface ParentPort {
  postMessage(message: object): void;
  /** Calls `listener` on every message until the returned function is called. */
  onMessage(listener: (message: PortMessage) => void): () => void;
  /** Calls `listener` when the shell has ended without a word. */
  onClose(listener: () => void): void;
}

interface ShellPort {
  postMessage(message: object): void;
  on(event: 'message', listener: (event: { data: PortMessage }) => void): void;
  off(event: 'message', listener: (event: { data: PortMessage }) => void): void;
}

/** The message port to the desktop shell, or null when the backend runs on its own. */
export const parentPort: ParentPort | null = shellPort() ?? forkPort();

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
    // The platform ends such a process together with the shell.
    onClose: () => {},
  };
}

/** A shell that starts the backend as a plain forked process talks over its message channel. */
function forkPort(): ParentPort | null {
  if (!IS_DESKTOP || !process.send) return null;
  return {
    postMessage: message => void process.send?.(message),
    onMessage(listener) {
      const take = (message: unknown) => listener(message as PortMessage);
      process.on('message', take);
      return () => process.off('message', take);
    },
    onClose: listener => process.once('disconnect', listener),
  };
}
