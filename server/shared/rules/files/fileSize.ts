const UNITS = ['B', 'KB', 'MB', 'GB'];

/** The size of a file: 512 B, 1.5 KB. */
export function sizeLabel(bytes: number | undefined): string {
  let size = bytes || 0;
  let unit = 0;
  for (; size >= 1024 && unit < UNITS.length - 1; unit++) size /= 1024;
  return `${unit ? size.toFixed(1) : size} ${UNITS[unit]}`;
}
