/** Whether a name from outside may become that of a file or folder: it then lies directly in its parent. */
export function canNameFile(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name);
}
