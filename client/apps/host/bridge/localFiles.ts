/*
 * Carries a page's wishes for local files and pictures to the desktop shell. Each entry of the
 * table names the shell's operation and the capability it needs, and shapes the arguments and, for
 * some, the answer; all of them run through `perform`. That checks the declaration, then whether
 * the page is seen, then the shell, then the user's consent, and only after these builds the
 * arguments and calls. Since a call may outlast its document, `page.gone` is looked at again
 * afterwards.
 */
import { getApiKey } from '../../../shared/api/request.ts';
import { desktopBridge } from '../../../shared/platform/desktopBridge.ts';
import { BridgeFault, pageClosed, refusal } from './fault.ts';
import type { Args, HostedPage, Method } from './page.ts';

const MAX_PICTURE_BYTES = 20 * 1024 * 1024;

interface LocalOperation {
  /** Its name in the desktop shell. */
  operation: string;
  /** What the app must have declared. */
  capability: string;
  /** The user may want to be asked each time; what opens a dialog of the system asks by itself. */
  mayAsk?: boolean;
  args: (given: Args) => Args | Promise<Args>;
  answer?: (result: NativeFile | null) => unknown;
}

/** A file, or a picture, as the shell hands it over. */
interface NativeFile {
  data?: Uint8Array<ArrayBuffer> | ArrayBuffer;
  type?: string;
  [member: string]: unknown;
}

/** What pages do with files and pictures of this computer, through the desktop shell. */
export const localFileMethods: Record<string, Method> = Object.fromEntries(
  Object.entries<LocalOperation>({
    'fs.pickDirectory': {
      operation: 'pickDirectory',
      capability: 'localDirectory',
      // Only a literal `true` persists; 1 or 'yes' counts as false.
      args: ({ persist, extensions }) => ({ persist: persist === true, extensions }),
    },
    'fs.restoreDirectory': {
      operation: 'restoreDirectory',
      capability: 'localDirectory',
      mayAsk: true,
      args: ({ id }) => ({ id }),
    },
    'fs.listPickedDirectory': {
      operation: 'listPickedDirectory',
      capability: 'localDirectory',
      args: ({ id, cursor, limit, extensions }) => ({ id, cursor, limit, extensions }),
    },
    'fs.readPickedFile': {
      operation: 'readPickedFile',
      capability: 'localDirectory',
      args: ({ id, fileId }) => ({ id, fileId }),
      answer: withBlob('name', 'size'),
    },
    'fs.releaseDirectory': {
      operation: 'releaseDirectory',
      capability: 'localDirectory',
      args: ({ id }) => ({ id }),
    },
    'fs.saveAs': {
      operation: 'saveAs',
      capability: 'saveAs',
      // The key comes from the workbench. Arguments are picked by name, so an `apiKey` that a page
      // passes is dropped.
      args: ({ path, suggestedName }) => ({ path, suggestedName, apiKey: getApiKey() }),
    },
    'clipboard.readImage': {
      operation: 'clipboardReadImage',
      capability: 'clipboardImageRead',
      mayAsk: true,
      args: () => ({}),
      answer: withBlob('width', 'height'),
    },
    'clipboard.writeImage': {
      operation: 'clipboardWriteImage',
      capability: 'clipboardImageWrite',
      mayAsk: true,
      args: async ({ image }) => {
        // Checked before the bytes are read into memory; a picture of exactly 20 MiB still passes.
        if (!(image instanceof Blob) || image.size > MAX_PICTURE_BYTES) {
          throw refusal('INVALID_ARGUMENT', 'picture');
        }
        return { data: await image.arrayBuffer() };
      },
    },
  }).map(([name, operation]) => [name, (page, args) => perform(page, operation, args)]),
);

async function perform(page: HostedPage, wanted: LocalOperation, given: Args): Promise<unknown> {
  const { operation, capability, answer = (result: unknown) => result } = wanted;
  const { id: appId, permissions, granted } = page.app();
  // The declaration has to be literally `true`; a missing record or another value is refused.
  if (permissions?.[capability] !== true) {
    throw refusal('PERMISSION_DENIED', 'undeclared');
  }
  if (page.isUnseen) throw refusal('CANCELLED', 'cancelled');
  const invoke = desktopBridge.invokeAppLocalFiles;
  if (!invoke) throw refusal('UNSUPPORTED', 'desktopOnly');
  // Both are needed: the operation must be one that may ask, and the stored grant must say 'ask'.
  // Otherwise the call goes on without a question here.
  if (wanted.mayAsk && granted[capability] === 'ask') {
    const isAllowed = await page.askUser({ capability });
    // The document may have ended while the question stood open; a yes then counts for nothing.
    if (!isAllowed || page.gone.aborted) throw refusal('CANCELLED', 'cancelled');
  }
  const context = { appId, documentId: page.id, permissions: { [capability]: true } };
  // Arguments are built only now, so a picture is neither checked nor read before consent. The
  // context names just the one capability that was checked above.
  const envelope = await invoke(operation, context, await wanted.args(given));
  if (envelope?.error) throw new BridgeFault(envelope.error.code, envelope.error.message);
  // The shell may wrap its result or answer it bare: { result: null } and null both give null.
  const result = (envelope && 'result' in envelope ? envelope.result : envelope) as NativeFile | null;
  if (page.gone.aborted) {
    // Nobody is left to give the folder back.
    if (operation === 'pickDirectory' && result?.id) {
      // A failed release is swallowed, as the caller is told below that the page is closed.
      invoke('releaseDirectory', context, { id: result.id }).catch(() => {});
    }
    throw pageClosed();
  }
  return answer(result);
}

/** Pages get the bytes as a file, which needn't be copied on its way. */
function withBlob(...facts: string[]) {
  // No result at all stays null, but a result without `data` is a fault; an empty array of bytes
  // is still data. With the facts 'width' and 'height', { data, width: 2, height: 3 } becomes {
  // width: 2, height: 3, type: 'application/octet-stream', blob }.
  return (file: NativeFile | null) => {
    if (!file) return null;
    if (!file.data) throw refusal('UPSTREAM_ERROR', 'noContent');
    const type = file.type || 'application/octet-stream';
    const known = Object.fromEntries(facts.map(name => [name, file[name]]));
    return { ...known, type, blob: new Blob([file.data], { type }) };
  };
}
