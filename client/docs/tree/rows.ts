/*
 * Flattens the nested tree of folders and documents into the rows to show, and takes folder paths
 * apart and together. Rows go down only into expanded folders, while foldersOf lists every folder,
 * each before those inside it. Paths have no slash in front, and the top is ''.
 */
import type { DocEntry, DocFolder, DocTree } from '../../../server/shared/records/docs.ts';

export type TreeRow = { key: string; depth: number } & (
  | { type: 'doc'; doc: DocEntry }
  | { type: 'folder'; folder: DocFolder; isOpen: boolean }
  | { type: 'newFolder'; path: string }
);

/** What the tree shows below each other; a field for a new folder's name stands below the folder that gets it. */
export function rowsOf(tree: DocTree, expanded: Set<string>, newFolderIn: string | null): TreeRow[] {
  // Slashes keep the keys of a folder and of the field in it apart: "/a" and "/a/". The field
  // shows even while its folder is closed.
  const rowsIn = ({ docs, folders }: DocTree, depth: number): TreeRow[] => [
    ...docs.map(doc => ({ key: doc.id, depth, type: 'doc' as const, doc })),
    ...folders.flatMap((folder): TreeRow[] => {
      const { path } = folder;
      const isOpen = expanded.has(path);
      return [
        { key: `/${path}`, depth, type: 'folder', folder, isOpen },
        ...(path === newFolderIn
          ? [{ key: `/${path}/`, depth: depth + 1, type: 'newFolder' as const, path }]
          : []),
        ...(isOpen ? rowsIn(folder, depth + 1) : []),
      ];
    }),
  ];
  return rowsIn(tree, 0);
}

export const foldersOf = ({ folders }: DocTree): DocFolder[] =>
  folders.flatMap(folder => [folder, ...foldersOf(folder)]);

/**
 * "a/b" gives "a", and "a" gives '', the top.
 */
export const parentOf = (path: string): string => path.split('/').slice(0, -1).join('/');
export const nameOf = (path: string): string => path.split('/').at(-1) ?? '';
export const joinPath = (parent: string, name: string): string => (parent ? `${parent}/${name}` : name);
