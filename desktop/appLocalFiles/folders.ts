import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { readJsonFile, writeJsonFile } from '../../server/storage/jsonFile.ts';
import { LocalFileFault, retold } from './faults.ts';
import { type Args, type Caller, isId } from './operations.ts';

/** A folder that the user has opened to one document. */
export interface OpenFolder {
  /** Where it really is. */
  root: string;
  /** Of the files that are shown; null for all. */
  extensions: string[] | null;
  /** The names of the files that were listed, by the ids under which the page knows them. */
  files: Map<string, string>;
}

/** A folder that the app may open again in its next document. */
interface FolderRecord {
  appId: string;
  root: string;
  name: string;
  extensions: string[] | null;
}

const MAX_ID_LENGTH = 80;

/** The folders that users have opened to the pages of apps, which only know them by ids. */
export function createFolders(dataDir: string) {
  const file = join(dataDir, 'app-local-directories.json');
  const records = new Map(Object.entries(readJsonFile<Record<string, FolderRecord>>(file, () => ({}))));
  const open = new Map<string, OpenFolder & Caller>();

  const keyOf = ({ owner, appId }: Caller, id: string) => JSON.stringify([owner, appId, id]);
  const store = () => writeJsonFile(file, Object.fromEntries(records), { ownerOnly: true });
  const recordOf = ({ appId }: Caller, id: string) => {
    const record = records.get(id);
    return record?.appId === appId && typeof record.root === 'string' ? record : null;
  };

  function add(caller: Caller, id: string, root: string, extensions: string[] | null): void {
    open.set(keyOf(caller, id), { ...caller, root, extensions, files: new Map() });
  }

  return {
    open(caller: Caller, root: string, extensions: string[] | null, persisted: boolean) {
      const id = randomUUID();
      const name = basename(root);
      if (persisted) {
        records.set(id, { appId: caller.appId, root, name, extensions });
        try {
          store();
        } catch (error) {
          records.delete(id);
          throw error;
        }
      }
      add(caller, id, root, extensions);
      return { id, name, persisted };
    },

    async restore(caller: Caller, { id }: Args, stillWanted: () => void) {
      const folderId = readId(id);
      const record = recordOf(caller, folderId);
      if (!record) throw new LocalFileFault('unknownRecord');
      const root = await realFolder(record.root).catch(error => {
        throw new LocalFileFault('recordedGone', error);
      });
      stillWanted();
      record.root = root;
      add(caller, folderId, root, record.extensions ?? null);
      return { id: folderId, name: basename(root), persisted: true };
    },

    /** The folder as it was opened; another one may have taken its place. */
    async find(caller: Caller, { id }: Args): Promise<OpenFolder> {
      const folder = open.get(keyOf(caller, readId(id)));
      if (!folder) throw new LocalFileFault('unknownFolder');
      const root = await realFolder(folder.root).catch(error => {
        throw retold(error, 'folderGone');
      });
      if (root !== folder.root) throw new LocalFileFault('folderReplaced');
      return folder;
    },

    release(caller: Caller, { id }: Args): true {
      const folderId = readId(id);
      open.delete(keyOf(caller, folderId));
      if (recordOf(caller, folderId)) {
        records.delete(folderId);
        store();
      }
      return true;
    },

    forget({ owner, appId }: Caller): void {
      for (const [key, folder] of open) {
        if (folder.owner === owner && folder.appId === appId) open.delete(key);
      }
    },
  };
}

function readId(id: unknown): string {
  if (!isId(id, MAX_ID_LENGTH)) throw new LocalFileFault('folderId');
  return id;
}

/** Where a path leads, which must be a folder. */
export async function realFolder(path: string): Promise<string> {
  const root = await realpath(path);
  if (!(await stat(root)).isDirectory()) throw new LocalFileFault('folderReplaced');
  return root;
}
