/** What the user can mend: the page says how, whatever the words of the system are. */
const CODES: [RegExp, string][] = [
  [/^(ENOSPC|EDQUOT|SQLITE_FULL)$/, 'DISK_FULL'],
  [/^(EROFS|EACCES|SQLITE_READONLY\w*)$/, 'NOT_WRITABLE'],
];

/** The code under which the page explains a fault of the disk. */
export function storageCode(error: unknown): string | undefined {
  const code = String((error as { code?: unknown } | null)?.code);
  return CODES.find(([codes]) => codes.test(code))?.[1];
}
