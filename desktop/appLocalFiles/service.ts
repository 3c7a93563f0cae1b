/*
 * Checks each request of the workbench's page and carries it out for one document of an app.
 * `invoke` has `readRequest` settle the operation, the sender, the ids and the permission, and
 * then calls the matching entry of `operations`. Entries that involve the user or the clipboard
 * hold the document's only turn, and file reads are counted apart. Failures come back as `error`
 * values. `cancel` ends a document's turn and forgets its open folders.
 */
import type { BrowserWindow, Dialog, IpcMainInvokeEvent, NativeImage } from 'electron';
import { isRecord } from '../../server/shared/isRecord.ts';
import { describeFault, type Locale, LocalFileFault } from './faults.ts';
import { listFiles, readFile } from './files.ts';
import { readExtensions } from './fileTypes.ts';
import { createFolders, realFolder } from './folders.ts';
import { describeImage, readPng } from './images.ts';
import { type Args, type Caller, isId, OPERATIONS, type Operation } from './operations.ts';
import { proposedName, readSavedPath, saveFrom } from './saveAs.ts';
import { createTurns } from './turns.ts';

/**
 * Window, port and locale are functions because they can change while the service lives, so each
 * use asks again.
 */
export interface Surroundings {
  getWindow: () => BrowserWindow | null;
  getServerPort: () => number | null;
  dataDir: string;
  dialog: Pick<Dialog, 'showOpenDialog' | 'showSaveDialog'>;
  clipboard: {
    read: () => Promise<NativeImage | null>;
    write: (png: Buffer) => Promise<void>;
    decode: (bytes: Buffer) => NativeImage;
  };
  download?: typeof fetch;
  /** The backend's, which the page need not hold. */
  apiKey?: string;
  getLocale?: () => Locale;
}

/** What is written on the buttons of the dialogs. */
const BUTTONS = {
  'zh-CN': { folder: '选择目录', save: '保存' },
  'en-US': { folder: 'Choose Folder', save: 'Save' },
};

type Sender = Pick<IpcMainInvokeEvent, 'sender' | 'senderFrame'>;

/** The user's own folders, files and clipboard for the pages of apps, which never see where anything is. */
export function createService(surroundings: Surroundings) {
  const { getWindow, getServerPort, dataDir, dialog, clipboard } = surroundings;
  const { download = fetch, apiKey = '', getLocale = (): Locale => 'zh-CN' } = surroundings;
  const folders = createFolders(dataDir);
  const turns = createTurns();

  // The mapped type demands an entry for each operation in `OPERATIONS`. The arguments are still
  // unchecked here, and each entry or its helper has to check them.
  const operations: { [Name in Operation]: (caller: Caller, args: Args) => unknown } = {
    pickDirectory: (caller, { persist, extensions }) =>
      turns.alone(caller.owner, async (_signal, stillWanted) => {
        const options = { properties: ['openDirectory' as const], buttonLabel: BUTTONS[getLocale()].folder };
        // Nothing is awaited between the check in `isWorkbench` and this call, so the window is
        // still there.
        const { canceled, filePaths } = await dialog.showOpenDialog(getWindow()!, options);
        if (canceled || !filePaths[0]) return null;
        stillWanted();
        const root = await realFolder(filePaths[0]).catch(error => {
          throw new LocalFileFault('notAFolder', error);
        });
        const wanted = readExtensions(extensions);
        // Resolving the folder took time in which the page may have closed. A folder opened after
        // `forget` would stay open for a document that is gone.
        stillWanted();
        return folders.open(caller, root, wanted, persist === true);
      }),
    restoreDirectory: (caller, args) =>
      turns.alone(caller.owner, (_signal, stillWanted) => folders.restore(caller, args, stillWanted)),
    // Takes no turn, so a document can list a folder while a dialog is open.
    listPickedDirectory: async (caller, args) => listFiles(await folders.find(caller, args), args),
    readPickedFile: (caller, args) =>
      turns.read(caller.owner, async () => readFile(await folders.find(caller, args), args)),
    releaseDirectory: (caller, args) => folders.release(caller, args),

    saveAs: (caller, args) =>
      turns.alone(caller.owner, async (signal, stillWanted) => {
        // Read before the dialog, so that the user isn't asked about a path that would be refused
        // anyway.
        const path = readSavedPath(args);
        const options = { defaultPath: proposedName(args), buttonLabel: BUTTONS[getLocale()].save };
        const { canceled, filePath } = await dialog.showSaveDialog(getWindow()!, options);
        if (canceled || !filePath) return null;
        stillWanted();
        // Asked only after the dialog, which may stay open for long while the backend ends or gets
        // another port.
        const port = getServerPort();
        if (!port) throw new LocalFileFault('backendMissing');
        const address = `/api/apps/${encodeURIComponent(caller.appId)}/bridge/fs-file`;
        // The whole path is encoded, slashes too: "out/a b.pdf" becomes "out%2Fa%20b.pdf" and
        // can't add parameters of its own.
        const url = `http://127.0.0.1:${port}${address}?path=${encodeURIComponent(path)}`;
        const key = String(args.apiKey || apiKey);
        await saveFrom({ url, apiKey: key, signal, download }, filePath, stillWanted);
        return { saved: true };
      }),

    clipboardReadImage: ({ owner }) => turns.alone(owner, async () => describeImage(await clipboard.read())),
    clipboardWriteImage: ({ owner }, args) =>
      turns.alone(owner, async () => {
        // `readPng` checks size and signature, `decode` makes a picture, and `describeImage`
        // checks its edges and encodes it again.
        const image = describeImage(clipboard.decode(readPng(args)));
        if (!image) throw new LocalFileFault('notPng');
        await clipboard.write(image.data);
        return { written: true };
      }),
  };

  /** Pages of apps run in frames of the workbench's page: that page alone may ask. */
  function isWorkbench({ sender, senderFrame }: Sender): boolean {
    const window = getWindow();
    // A destroyed window is ruled out before its `webContents` is touched. A missing frame gives
    // undefined, not null, and so is refused too.
    return Boolean(
      window && !window.isDestroyed() && sender === window.webContents && senderFrame?.parent === null,
    );
  }

  return {
    async invoke(event: Sender, request: unknown) {
      try {
        const { operation, args, caller } = readRequest(event, request, isWorkbench(event));
        // Without `await` here a rejected operation would get past the `catch`, and the page would
        // see a raw error.
        return { result: await operations[operation](caller, args) };
      } catch (error) {
        return { error: describeFault(error, getLocale()) };
      }
    },

    /** The document is gone, and with it all that its user has opened to it. */
    cancel(event: Sender, request: unknown): { ok: boolean } {
      const caller = readCaller(event, request);
      if (!isWorkbench(event) || !caller) return { ok: false };
      // The abort makes a pending choice fail at its next `stillWanted`, so it can't open a folder
      // after `forget` has run.
      turns.cancel(caller.owner);
      folders.forget(caller);
      return { ok: true };
    },
  };
}

function readRequest(event: Sender, request: unknown, isFromWorkbench: boolean) {
  const { operation, permissions, args } = isRecord(request) ? request : {};
  if (typeof operation !== 'string' || !Object.hasOwn(OPERATIONS, operation)) {
    throw new LocalFileFault('unknownOperation');
  }
  if (!isFromWorkbench) throw new LocalFileFault('notTheWindow');
  const caller = readCaller(event, request);
  if (!caller) throw new LocalFileFault('ids');
  const name = operation as Operation;
  // Only `true` itself counts, so a text such as "allow" is refused.
  if (!isRecord(permissions) || permissions[OPERATIONS[name]] !== true)
    throw new LocalFileFault('undeclared');
  return { operation: name, caller, args: isRecord(args) ? args : {} };
}

function readCaller({ sender }: Sender, request: unknown): Caller | null {
  const { appId, documentId } = isRecord(request) ? request : {};
  // Neither a number nor a valid id holds a space, so two different pairs can't give the same
  // owner. Sender 7 with document "doc" gives "7 doc".
  return isId(appId, 200) && isId(documentId, 80) ? { appId, owner: `${sender.id} ${documentId}` } : null;
}
