/*
 * Finds the handler for a name that a page calls and runs it with the page, its arguments and a
 * way to send chunks. There are two tables: saved apps reach the backend, the desktop shell or the
 * user, while drafts get fixed answers and are refused everything else. Both are maps, so a name
 * such as 'constructor' finds nothing inherited. Failures are thrown for the caller to put into
 * words.
 */
import { chat } from './chat.ts';
import { pageClosed, refusal } from './fault.ts';
import { localFileMethods } from './localFiles.ts';
import { type Args, type HostedPage, type Method, plain } from './page.ts';
import { requestPermission } from './permissions.ts';

const MAX_FILE_BYTES = 1024 ** 3;

/** All that the page of an app can ask for. */
const methods = new Map<string, Method>(
  Object.entries<Method>({
    'app.info': async ({ app }) => {
      const { id, title, granted } = app();
      return plain({ id, title, permissions: granted });
    },
    chat,
    // The default stands in only for undefined; a null is passed on.
    runWorkflow: ({ api }, { inputs = {}, workflow }) => api.runWorkflow({ inputs, workflow }),
    workflowStatus: ({ api }, { workflow }) => api.workflowStatus(workflow),
    'fs.read': async ({ api }, { path }) => (await api.files({ op: 'read', path })).content,
    'fs.write': async ({ api }, { path, content, encoding }) => {
      await api.files({ op: 'write', path, content, encoding });
      return true;
    },
    'fs.list': async ({ api }, { path }) => (await api.files({ op: 'list', path })).entries,
    'fs.writeFile': writeFile,
    'storage.get': async ({ api }, { key }) => (await api.storage({ op: 'get', key })).value,
    'storage.set': async ({ api }, { key, value }) => {
      await api.storage({ op: 'set', key, value });
      return true;
    },
    'knowledge.query': async ({ api }, { query, limit }) => (await api.knowledge({ query, limit })).results,
    'runtime.request': ({ api }, args) => api.runtime(args),
    requestPermission,
    ...localFileMethods,
  }),
);

/** What a page that isn't saved yet is answered, so that it can be drawn. */
const draftMethods = new Map<string, Method>(
  Object.entries<Method>({
    'app.info': async ({ app }) => ({ id: app().id, title: app().title, permissions: null }),
    // `workflowConfigured` appears only for an app without workflows; otherwise the spread of
    // `false` adds no key.
    workflowStatus: async ({ app }) => ({
      status: 'idle',
      currentStep: 0,
      totalSteps: 0,
      steps: [],
      output: null,
      ...(app().workflows.length === 0 && { workflowConfigured: false }),
    }),
    'storage.get': async () => null,
    'fs.list': async () => [],
  }),
);

const refuseInDraft: Method = async () => {
  throw refusal('PREVIEW_DISABLED', 'draft');
};

export function callMethod(
  page: HostedPage,
  name: string,
  args: Args,
  sendChunk: (chunk: unknown) => void,
): Promise<unknown> {
  // In a draft, an unknown name gets the same refusal as a real method that isn't in the draft
  // table, so `method` can be undefined only for saved apps.
  const method = page.isDraft ? (draftMethods.get(name) ?? refuseInDraft) : methods.get(name);
  if (!method) throw refusal('INVALID_ARGUMENT', 'unknownMethod', { name });
  return method(page, args, sendChunk);
}

async function writeFile({ api, gone }: HostedPage, { path, file }: Args): Promise<true> {
  // Anything but a Blob is refused, text too; exactly 1 GiB (1,073,741,824 bytes) still passes.
  if (!(file instanceof Blob) || file.size > MAX_FILE_BYTES) {
    throw refusal('INVALID_ARGUMENT', 'file');
  }
  try {
    await api.writeFile(path, file);
  } catch (error) {
    // Once the document has ended, whatever failure comes is told as the closed page; before that,
    // the error goes on unchanged.
    throw gone.aborted ? pageClosed() : error;
  }
  return true;
}
