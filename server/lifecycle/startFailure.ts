/** What keeps the backend from starting, when that is for the user to mend; null for any other error. */
export function explainStartFailure(error: unknown): string | null {
  const { code = '', message, syscall } = error as NodeJS.ErrnoException;
  if (syscall === 'listen') return `${message}. End what uses this port, or choose another one with PORT.`;
  if (/ENOSPC|SQLITE_FULL/.test(code)) return 'The disk is full. Free some space and start again.';
  if (/SQLITE_(CORRUPT|NOTADB)/.test(code))
    return `The database is damaged (${message}). Put a saved copy in its place, or move it away to begin a new one.`;
  if (syscall === 'mkdir' || /EACCES|EPERM|EROFS|SQLITE_(READONLY|CANTOPEN|IOERR)/.test(code))
    return `The data folder can't be written to (${message}). Look at its rights and at the free space, or name another one in VANTREL_DATA_DIR.`;
  return null;
}
