import { fileNames } from '../../../models/uploadedFiles.ts';
import type { TableRow } from '../../../shared/records/tables.ts';

const UPLOADED = /^uploads[\\/]/;

/** The same rows, with what the files are called that the user has brought into them. */
export function withFileNames(rows: TableRow[]): TableRow[] {
  const filesOf = ({ values }: TableRow) =>
    Object.values(values).filter(value => typeof value === 'string' && UPLOADED.test(value)) as string[];
  const paths = rows.flatMap(filesOf);
  if (paths.length === 0) return rows;
  const names = fileNames(paths);
  return rows.map(row => {
    const own = filesOf(row).flatMap(path => (names[path] ? [[path, names[path]]] : []));
    return own.length > 0 ? { ...row, file_names: Object.fromEntries(own) } : row;
  });
}
