import { isAbsolute, relative, sep, win32 } from 'node:path';

/** Whether a path from a package stays below the folder that it is meant for, on any system. */
export function safeRelative(value: unknown, suffix = ''): value is string {
  return (
    typeof value === 'string' &&
    value.endsWith(suffix) &&
    // It knows the absolute paths of the other systems, too.
    !win32.isAbsolute(value) &&
    !/[\\\u0000-\u001f]/.test(value) &&
    value.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..')
  );
}

/** Whether it names the folder of the programs or one below. */
export const safeRoot = (value: unknown): value is string =>
  safeRelative(value) && (value === 'runtime' || value.startsWith('runtime/'));

/** Whether it names something in the folder of the programs. */
export const safeRuntimePath = (value: unknown): value is string =>
  safeRelative(value) && value.startsWith('runtime/');

/** Whether one absolute path is the other or lies below it, as they are written. */
export function inside(child: string, parent: string): boolean {
  const way = relative(parent, child);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}
