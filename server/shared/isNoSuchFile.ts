/** Whether the file system has failed because there is nothing at the path. */
export const isNoSuchFile = (error: unknown): boolean =>
  (error as NodeJS.ErrnoException | null)?.code === 'ENOENT';
