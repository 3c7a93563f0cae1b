// Runs before the page of the main window, which reaches nothing of the shell but this.
import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron';

type Options = Record<string, unknown>;

/**
 * Gives a promise that settles with what the handler in the main process answers, and rejects when
 * that handler throws or there is none.
 */
const ask = (channel: string, ...args: unknown[]) => ipcRenderer.invoke(channel, ...args);

/** Calls back with what is told on the channel, until the returned function is called. */
const follow = (channel: string) => (callback: (payload: unknown) => void) => {
  // The event stays behind, so the page gets the payload alone.
  const listener = (_event: IpcRendererEvent, payload: unknown) => callback(payload);
  ipcRenderer.on(channel, listener);
  // Needs the very function that was registered, so each call of follow makes its own listener and
  // two followers of a channel can stop independently. void keeps the emitter, which
  // removeListener returns, from reaching the page.
  return () => void ipcRenderer.removeListener(channel, listener);
};

contextBridge.exposeInMainWorld('desktopBridge', {
  isDesktop: true,
  platform: process.platform,
  getVersion: () => ask('app:get-version'),
  getServerPort: () => ask('app:get-server-port'),
  showLogFolder: () => ask('app:show-log-folder'),
  // Sent without waiting for an answer, unlike the calls through ask, so the page doesn't learn
  // whether the badge was set.
  setBadgeCount: (count: number, description: string) =>
    ipcRenderer.send('app:set-badge-count', { count, description }),
  onMenuAction: follow('menu:action'),

  registerAgentBrowser: (chatId: string, guestId: number) =>
    ask('agent-browser:register', { chatId, guestId }),
  prepareAgentBrowser: (chatId: string, guestId: number) => ask('agent-browser:prepare', { chatId, guestId }),
  runAgentBrowserScript: (chatId: string, guestId: number, script: string) =>
    ask('agent-browser:run', { chatId, guestId, script }),
  uploadAgentBrowserFiles: (chatId: string, guestId: number, action: unknown) =>
    ask('agent-browser:upload', { chatId, guestId, action }),
  actAgentBrowser: (chatId: string, guestId: number, action: unknown) =>
    ask('agent-browser:act', { chatId, guestId, action }),
  // This and the next call name only the chat, while those above also name one guest.
  endAgentBrowserSession: (chatId: string) => ask('agent-browser:end', { chatId }),
  clearAgentBrowserData: (chatId: string) => ask('agent-browser:clear', { chatId }),
  // What follow delivers has no way to reply, so the decision travels back on a channel of its
  // own, with the id that says which request it answers.
  respondAgentBrowserPermission: (requestId: string, allow: boolean) =>
    ask('agent-browser:permission-response', { requestId, allow }),
  onAgentBrowserPermission: follow('agent-browser:permission-request'),
  onAgentBrowserNotice: follow('agent-browser:notice'),

  // The options lie flat beside the ids in one message, not under a key of their own; without
  // options only the ids are sent.
  registerAppBrowser: (appId: string, guestId: number, options: Options = {}) =>
    ask('app-browser:register', { appId, guestId, ...options }),
  runAppBrowserScript: (appId: string, guestId: number, script: string, options: Options = {}) =>
    ask('app-browser:run', { appId, guestId, script, ...options }),
  uploadAppBrowserFiles: (appId: string, guestId: number, action: unknown, options: Options = {}) =>
    ask('app-browser:upload', { appId, guestId, action, ...options }),

  // The context is spread into the message, but args stays nested, so its keys can't collide with
  // those of the context.
  invokeAppLocalFiles: (operation: string, context: Options, args: unknown) =>
    ask('app-local-files:invoke', { operation, ...context, args }),
  // Goes by app and document; no id of a single operation is sent.
  cancelAppLocalFiles: (appId: string, documentId: string) =>
    ask('app-local-files:cancel', { appId, documentId }),
});
