/*
 * Turns a message port into an object of calls that a page makes to its host. A request gets an id
 * and waits in a map until a message with that id settles it; parts of the answer may come before
 * and leave it waiting. Messages without an id bring the start payload or a theme, or ask
 * something that is answered over the port sent along with them. Those answers come from the
 * document, the caller's faults array and its typing object. Reports of the page carry no id and
 * wait for nothing.
 */
import type {
  EditorAction,
  FileEntry,
  HostMessage,
  InitPayload,
  KnowledgeFinding,
  PageFault,
  PageReport,
  PageRequest,
  RenderStatus,
  ServiceAnswer,
  WorkflowState,
} from '../../shared/records/appBridge.ts';
import { findOnPage, isBlank } from '../../shared/rules/appChecks.ts';

type Args = Record<string, unknown>;

interface Call {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  onChunk?: (chunk: string) => void;
}

interface ChatOptions {
  /** What was said before. */
  history?: object[];
  /** Hears all of the answer so far, each time it has grown. */
  onChunk?: (text: string) => void;
}

/**
 * An empty text or code is replaced as well as a missing one, so a refusal without details becomes
 * "bridge error" with the code INTERNAL.
 */
const errorOf = ({ message, code }: { message?: string; code?: string }): Error =>
  Object.assign(new Error(message || 'bridge error'), { code: code || 'INTERNAL' });

/** What a page can ask of the workbench that shows it. */
export function openBridge(
  port: MessagePort,
  faults: PageFault[] = [],
  typing = { isTyped: () => false, goOn: () => {} },
) {
  // Settles once: a later init message changes nothing, and ready() gives the same payload whether
  // it is called before or after the first.
  const init = Promise.withResolvers<InitPayload>();
  // Requests that still wait for their final answer, by id.
  const calls = new Map<string, Call>();
  let count = 0;

  // Setting onmessage also starts the port, so what was queued on it before is delivered from here
  // on.
  port.onmessage = ({ data, ports: [reply] }: MessageEvent<HostMessage | null>) => {
    if (data?.ns !== 'vnxapp') return;
    if ('id' in data) take(data);
    else if (data.type === 'init') init.resolve(data.payload ?? {});
    else if (data.type === 'theme') page._onTheme?.(data.theme);
    else if (data.type === 'look') reply?.postMessage(findOnPage(document, data.checks));
    else if (data.type === 'typed') reply?.postMessage(typing.isTyped());
    else if (data.type === 'go-on') typing.goOn();
    else if (data.type === 'inspect') {
      // The array is the caller's own and is read when the question comes, so faults noted since
      // then are included. The blank entry goes into a copy; otherwise each inspection would add
      // another.
      reply?.postMessage(isBlank(document) ? [...faults, { type: 'blank' }] : faults);
    }
  };

  function take(message: Extract<HostMessage, { id: string }>): void {
    // An id that is no longer in the map belongs to a request already settled, and its message is
    // dropped.
    const call = calls.get(message.id);
    if (!call) return;
    if ('chunk' in message) {
      try {
        call.onChunk?.(message.chunk as string);
      } catch {
        // The answer goes on, whatever the page makes of a part of it.
      }
      return;
    }
    // Taken out before it is settled, so a second final answer finds nothing. Parts return above
    // and leave the entry in place.
    calls.delete(message.id);
    if (message.ok === true) call.resolve(message.result);
    else call.reject(errorOf(message.error ?? {}));
  }

  function post(message: PageRequest | PageReport): void {
    try {
      port.postMessage(message);
    } catch (error) {
      // What Vue and its like watch over can't be sent as it is. A function can't be sent at all.
      const copied = JSON.stringify(message, (_name, value) => {
        // JSON would leave out a function in silence. Throwing the first error again ends the
        // copying and lets the caller know.
        if (typeof value === 'function') throw error;
        return value;
      });
      port.postMessage(JSON.parse(copied));
    }
  }

  function ask<Result = unknown>(method: string, args?: Args, onChunk?: Call['onChunk']): Promise<Result> {
    const id = `c${++count}`;
    return new Promise((resolve, reject) => {
      calls.set(id, { resolve: resolve as Call['resolve'], reject, onChunk });
      // Leaves out options that were not given: chat('a', 'hi') sends agentId and message without
      // a history. Null, false and empty text stay.
      const given = Object.fromEntries(Object.entries(args ?? {}).filter(([, value]) => value !== undefined));
      try {
        post({ ns: 'vnxapp', id, method, args: given });
      } catch (error) {
        // What could not be sent gets no answer, so its entry has to go here.
        calls.delete(id);
        reject(error);
      }
    });
  }

  // The handler above may use this object because messages arrive only after the function has run.
  // It looks up _onTheme at each theme message, so a page can set it at any time; while it is
  // null, themes are dropped.
  const page = {
    ready: () => init.promise,
    app: { info: () => ask('app.info') },
    // The listener for parts stays on this side in the map, as a function can't pass through the
    // port.
    chat: (agentId: string, message: string, options?: ChatOptions) =>
      ask<string>('chat', { agentId, message, history: options?.history }, options?.onChunk),
    runWorkflow: (inputs?: Args, workflow?: string) =>
      ask<{ runId: string | null }>('runWorkflow', { inputs, workflow }),
    workflowStatus: (workflow?: string) => ask<WorkflowState>('workflowStatus', { workflow }),
    storage: {
      get: (key: string) => ask('storage.get', { key }),
      set: (key: string, value: unknown) => ask('storage.set', { key, value }),
    },
    knowledge: {
      query: (query: string, options?: { limit?: number }) =>
        ask<KnowledgeFinding[]>('knowledge.query', { query, limit: options?.limit }),
    },
    runtime: {
      request: (path: string, options?: { method?: string; body?: unknown }) =>
        ask<ServiceAnswer>('runtime.request', { path, method: options?.method, body: options?.body }),
    },
    requestPermission: (permission: Args) => ask<{ granted: boolean }>('requestPermission', { permission }),
    fs: {
      read: (path: string) => ask<string>('fs.read', { path }),
      write: (path: string, content: string, options?: { encoding?: string }) =>
        ask('fs.write', { path, content, encoding: options?.encoding }),
      writeFile: (path: string, file: Blob) => ask('fs.writeFile', { path, file }),
      list: (path: string) => ask<FileEntry[]>('fs.list', { path }),
      pickDirectory: (options?: Args) => ask('fs.pickDirectory', options),
      restoreDirectory: (id: string) => ask('fs.restoreDirectory', { id }),
      // The id comes after the spread, so an id among the options can't replace it.
      listPickedDirectory: (id: string, options?: Args) => ask('fs.listPickedDirectory', { ...options, id }),
      readPickedFile: (id: string, fileId: string) => ask('fs.readPickedFile', { id, fileId }),
      releaseDirectory: (id: string) => ask('fs.releaseDirectory', { id }),
      saveAs: (options?: Args) => ask('fs.saveAs', options),
    },
    clipboard: {
      readImage: () => ask('clipboard.readImage'),
      writeImage: (image: Blob) => ask('clipboard.writeImage', { image }),
    },

    /** For pages that wear the colours of the workbench, */
    _onTheme: null as ((theme: Record<string, string>) => void) | null,
    /** that tell how far they were drawn, */
    _status: (status: RenderStatus | object = {}) =>
      post({ ns: 'vnxapp', type: 'ui-status', status: status as RenderStatus }),
    /** and for the canvas of the editor. */
    _editor: (message: EditorAction) => post({ ...message, ns: 'vnxapp-editor' }),
  };
  return page;
}
