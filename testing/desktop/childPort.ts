// Loaded into a utility process before its script: the message port to the application, over the channel of a fork.
import { EventEmitter } from 'node:events';
import { isMainThread } from 'node:worker_threads';
import { passForElectron } from './identity.ts';

passForElectron('utility');
// The threads of the process load it too.
if (isMainThread) {
  const send = process.send!.bind(process);
  const parentPort = Object.assign(new EventEmitter(), { postMessage: (message: unknown) => send(message) });
  process.on('message', data => parentPort.emit('message', { data, ports: [] }));
  Object.assign(process, { parentPort, send: undefined });
}
